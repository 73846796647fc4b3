import { platform } from '#shared/platform'
import type { ProgramCheck } from '#shared/programs/engines'
import { isHarnessId } from '#shared/programs/harness'
import type { AppSettings } from '#shared/programs/settings'
import { installStep, missingPrograms } from './install.ts'
import { locate, programVersion } from './programs.ts'

interface ProgramSpec {
  name: string
  label: string
  required: boolean
  agent?: true
}

const DEPS: readonly ProgramSpec[] = [
  { name: 'claude', label: 'Claude Code', required: true, agent: true },
  { name: 'codex', label: 'Codex CLI', required: false, agent: true },
  { name: 'opencode', label: 'OpenCode', required: false, agent: true },
  { name: 'git', label: 'Git', required: true },
  { name: 'node', label: 'Node.js', required: true },
]

const AGENTS = DEPS.flatMap(({ name }) => (isHarnessId(name) ? [name] : []))

/**
 * Which of the programs that the application needs are installed; asked afresh each time. What has been installed since the
 * start then also serves the application and its panes, which find programs by its environment.
 */
export async function checkDeps(settings: Partial<AppSettings> = {}): Promise<ProgramCheck[]> {
  await platform.prepareEnvironment()
  const missing = await missingPrograms(AGENTS, settings)
  const records = await Promise.all(DEPS.map((program) => checkOne(program, missing)))
  const anyAgent = records.some(({ found }, index) => found && DEPS[index]?.agent)
  return records.map((record, index) => {
    // one agent program is enough, and it works without the runtime that the others are installed with
    const spared = anyAgent && !record.found && (DEPS[index]?.agent || record.name === 'node')
    return spared ? { ...record, required: false } : record
  })
}

async function checkOne(
  { name, label, required, agent }: ProgramSpec,
  missing: readonly string[],
): Promise<ProgramCheck> {
  const path = await locate(name)
  if (!path && agent && !missing.includes(name)) return { name, label, found: true, required }
  if (!path) return { name, label, found: false, required, install: await installStep(name) }
  const version = await programVersion(path)
  if (version) return { name, label, found: true, required, version }
  return { name, label, found: true, required, hint: 'Найден, но не удалось определить версию.' }
}
