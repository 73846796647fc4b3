import { execFileSync, spawnSync } from 'node:child_process'
import { RUNTIME_SCRIPT } from './script.ts'

const CALL = `
import ast, json, os, sys, types
text, calls = json.load(sys.stdin)
ast.parse(text, feature_version=(3, 8))
script = {"__name__": "script"}
exec(text, script)
if not os.path.exists("/run/test-server"):
    # The script rules over the machine on which it runs, and this is the developer's own.
    script.update(os=types.SimpleNamespace(path=os.path, listdir=os.listdir, walk=os.walk), shutil=None, subprocess=None)
answers = []
for call in calls:
    try:
        answers.append(eval(call, script))
    except script["Failure"] as failure:
        answers.append({"code": failure.code, "message": failure.message})
print(json.dumps(answers))
`

/** Whether the host script runs here: its lock files need a system of the kind that servers have. */
export const hasPython = spawnSync('python3', ['-c', 'import fcntl']).status === 0

const inputOf = (expressions: string[]) => JSON.stringify([RUNTIME_SCRIPT, expressions])

/** What expressions give inside the host script: an answer, or the code and message of a failure. */
export function callScript(expressions: string[]): unknown[] {
  return JSON.parse(execFileSync('python3', ['-c', CALL], { input: inputOf(expressions), encoding: 'utf8' }))
}

interface Machine {
  run(command: string[], input: string): Promise<{ stdout: string }>
}

/** As `callScript`, on a test server, where a call may also change something. */
export async function callOn(server: Machine, expressions: string[]): Promise<unknown[]> {
  const { stdout } = await server.run(['python3', '-c', CALL], inputOf(expressions))
  return JSON.parse(stdout.trimEnd().split('\n').at(-1)!)
}
