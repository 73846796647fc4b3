import { spawn } from 'node:child_process'
import { stripNestedSessionMarkers } from '#main/base/platform'
import { admitProgram } from '#main/base/processes'
import { codexMayEnd } from '#main/programs/sessions'
import { encodeFrame, NdjsonDecoder, platform } from '#shared/platform'
import type { ModelOption, ModelProvider } from '#shared/programs/harness'
import { DIALOGUES } from './dialogues.ts'

const TIMEOUT_MS = 25_000
/** How long the program may take to exit once its stdin is closed. */
const GRACE_MS = 1000

const MISSING: Readonly<Record<ModelProvider, string>> = {
  claude: 'Claude Code не установлен',
  codex: 'Codex не установлен',
}

export interface DiscoverOptions {
  cwd: string
  env: Record<string, string | undefined>
  timeoutMs?: number
}

/** Asks the installed program for the models that it offers. */
export async function discoverModels(
  provider: ModelProvider,
  { cwd, env, timeoutMs = TIMEOUT_MS }: DiscoverOptions,
): Promise<ModelOption[]> {
  const program = await platform.locate(provider, { env })
  if (!program) throw new Error(MISSING[provider])
  const childEnv = { ...env }
  stripNestedSessionMarkers(childEnv)
  const admitted = admitProgram(childEnv)

  return new Promise((resolve, reject) => {
    const send = (request: object) => child.stdin.write(encodeFrame(request))
    const dialogue = DIALOGUES[provider](send)
    const { bin, args, verbatim } = platform.spawnPlan(program, dialogue.args)
    const child = spawn(bin, args, {
      cwd,
      env: childEnv,
      stdio: ['pipe', 'pipe', 'ignore'],
      windowsHide: true,
      windowsVerbatimArguments: verbatim,
    })
    admitted(child)
    let over = false
    const settle = (act: () => void) => {
      if (over) return
      over = true
      clearTimeout(deadline)
      act()
      child.stdin.end()
      const { pid } = child
      if (pid === undefined || child.exitCode !== null) return
      const kill = setTimeout(async () => {
        if (provider === 'codex') await codexMayEnd(childEnv)
        if (child.exitCode === null && child.signalCode === null) await platform.killProcessTree(pid)
      }, GRACE_MS)
      child.once('exit', () => clearTimeout(kill))
    }
    const fail = (error: Error) => settle(() => reject(error))
    const deadline = setTimeout(() => fail(new Error('Не удалось получить модели: CLI не ответил вовремя')), timeoutMs)

    const decoder = new NdjsonDecoder()
    child.stdout.on('data', (chunk: Buffer) => {
      try {
        for (const message of decoder.push(chunk)) {
          if (over || typeof message !== 'object' || message === null) continue
          const models = dialogue.take(message as Record<string, unknown>)
          if (models) settle(() => resolve(models))
        }
      } catch (error) {
        fail(error as Error)
      }
    })
    child.on('error', fail)
    child.stdin.on('error', fail)
    // The last output may still be on its way when the process has ended.
    child.on('close', (code) => fail(new Error(`Не удалось получить модели: CLI завершился (${code})`)))
    send(dialogue.hello)
  })
}
