// Many users have their agent programs keep their own elsewhere by variables that stand in the start files of their shells
// alone. The programs in panes have them, and an application that the desktop has started hears nothing of them.
import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import { objectOrEmpty, onlyTexts } from '#shared/base'
import { atomicJsonFile, type JsonStore } from '#shared/platform'

export const HOME_VARIABLES = ['CLAUDE_CONFIG_DIR', 'CODEX_HOME', 'XDG_DATA_HOME'] as const
type HomeVariable = (typeof HOME_VARIABLES)[number]
type Homes = Partial<Record<HomeVariable, string>>

interface Known {
  homes: Homes
  /** In which the programs have worked before. */
  left: string[]
}

/** People seldom change them. */
const MOST_LEFT = 5

let known: Known = { homes: {}, left: [] }
let file: JsonStore<Known> | undefined

const homesIn = (env: unknown): Homes =>
  Object.fromEntries(
    Object.entries(objectOrEmpty(env)).filter(
      ([name, home]) => HOME_VARIABLES.some((each) => each === name) && typeof home === 'string' && isAbsolute(home),
    ),
  )

function normalize(value: unknown): Known {
  const { homes, left } = objectOrEmpty(value)
  return { homes: homesIn(homes), left: onlyTexts(left) }
}

/** What the start files say. */
export const shellHomes = (): Readonly<Homes> => known.homes

/** Where conversations of the program may still be, as it calls itself, now that it works elsewhere. */
export const homesBefore = (program: string): string[] => [join(homedir(), `.${program}`), ...known.left]

/** What this process was given counts more. */
export const chosenHome = (variable: HomeVariable): string | undefined =>
  process.env[variable]?.trim() || known.homes[variable]

/** As they were at the last start: known from the first moment on, and also when the shell doesn't answer this time. */
export function recallShellHomes(path: string): void {
  file = atomicJsonFile<Known>(path, { fallback: () => normalize({}), normalize, backup: false })
  known = file.loadSync()
}

/**
 * `env`: that of the user's shell. Only at the start: a program at work would lose its conversation with its folder. Resolves
 * when that is stored; never rejects.
 */
export async function learnShellHomes(env: Readonly<Record<string, string | undefined>>): Promise<void> {
  const before = known.homes
  // What the shell has from this process tells nothing of its start files.
  const isOurs = (name: HomeVariable) => process.env[name] !== undefined && env[name] === process.env[name]
  const homes = homesIn(Object.fromEntries(HOME_VARIABLES.map((name) => [name, (isOurs(name) ? before : env)[name]])))
  const changed = HOME_VARIABLES.filter((name) => homes[name] !== before[name])
  if (changed.length === 0) return
  const left = new Set([...changed.flatMap((name) => before[name] ?? []), ...known.left])
  known = { homes, left: [...left].slice(0, MOST_LEFT) }
  await file?.keep(known)
}
