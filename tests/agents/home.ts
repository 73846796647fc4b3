import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { removeFolder } from '../remove-folder.ts'

export type AgentProgram = 'claude' | 'codex' | 'opencode'

/** One start of a stand-in, as it logged it. */
export interface AgentRun {
  program: AgentProgram
  args: string[]
  cwd: string
  env: Record<string, string>
  pid: number
  /** what was typed into it, piece by piece as it arrived */
  input(): { at: number; data: string }[]
  /** what it did: "hook", "notify", "plugin", "event", "finished" … */
  events(): { at: number; event: string; [detail: string]: unknown }[]
}

export interface AgentHome {
  home: string
  /** a project folder in it */
  project: string
  /** lay it over the environment of the application or program under test */
  env: { HOME: string; PATH: string; SHELL: string; AGENT_LOG: string }
  /** in the order of their starts */
  runs(program?: AgentProgram): AgentRun[]
  remove(): void
}

export const agentsFolder = fileURLToPath(new URL('.', import.meta.url))

function readLines<T>(file: string): T[] {
  const text = existsSync(file) ? readFileSync(file, 'utf8') : ''
  return text
    .split('\n')
    .slice(0, -1) // nothing, or a line that is being written
    .map((line) => JSON.parse(line) as T)
}

/** A home folder of its own in which the stand-ins are the installed agent programs. */
export function createAgentHome(): AgentHome {
  const home = mkdtempSync(join(tmpdir(), 'agents-'))
  const project = join(home, 'project')
  const log = join(home, 'agent-log')
  mkdirSync(project)
  mkdirSync(log)
  // A login shell sets its search path anew, then reads this file.
  writeFileSync(join(home, '.bash_profile'), `export PATH='${agentsFolder}':"$PATH"\nPS1='$ '\n`)

  const readRun = (folder: string): AgentRun => ({
    ...(JSON.parse(readFileSync(join(folder, 'start.json'), 'utf8')) as Omit<AgentRun, 'input' | 'events'>),
    input: () => readLines(join(folder, 'input.jsonl')),
    events: () => readLines(join(folder, 'events.jsonl')),
  })

  return {
    home,
    project,
    env: { HOME: home, PATH: `${agentsFolder}:${process.env.PATH}`, SHELL: '/bin/bash', AGENT_LOG: log },
    runs: (program) =>
      readdirSync(log)
        .sort()
        .map((name) => join(log, name))
        .filter((folder) => existsSync(join(folder, 'start.json')))
        .map(readRun)
        .filter((run) => !program || run.program === program),
    remove: () => removeFolder(home),
  }
}
