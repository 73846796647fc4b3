import { constants } from 'node:fs'
import { access } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { sharedRun } from '#shared/base'
import { platform } from '#shared/platform'
import { type InstallStep, installSentence } from '#shared/programs/engines'
import { type HarnessId, harnessCaps, isHarnessId, programCommand } from '#shared/programs/harness'
import type { AppSettings } from '#shared/programs/settings'
import { locate, outputOf } from './programs.ts'

/** Tools that are no agent programs: their packages by the package manager that has them. */
const TOOLS: Readonly<Record<string, { site: string; packages: Readonly<Record<string, string>> }>> = {
  git: {
    site: 'https://git-scm.com/downloads',
    packages: {
      // Apple's developer tools, of which it is a part.
      'xcode-select': '--install',
      'apt-get': 'git',
      dnf: 'git',
      pacman: 'git',
      zypper: 'git',
      brew: 'git',
      winget: 'Git.Git',
    },
  },
  node: {
    site: 'https://nodejs.org',
    packages: {
      'apt-get': 'nodejs npm',
      dnf: 'nodejs',
      pacman: 'nodejs npm',
      brew: 'node',
      winget: 'OpenJS.NodeJS.LTS',
    },
  },
}

/** In this order; several may be there. */
const MANAGERS: readonly [program: string, line: string][] = [
  ['xcode-select', 'xcode-select'],
  ['brew', 'brew install'],
  // A new system has no lists of packages yet, and one bad source among them is no reason to stop.
  ['apt-get', 'sudo apt update; sudo apt install -y'],
  ['dnf', 'sudo dnf install -y'],
  ['pacman', 'sudo pacman -S'],
  ['zypper', 'sudo zypper install -y'],
  ['winget', 'winget install'],
]

const NPM_LINE = /^npm i -g /
/** Login shells look there for programs, and so do we. */
const OWN_FOLDER = '--prefix ~/.local'

const canWrite = (folder: string): Promise<boolean> =>
  access(folder, constants.W_OK).then(
    () => true,
    // What is missing is made, when its parent allows that.
    ({ code }) => code === 'ENOENT' && dirname(folder) !== folder && canWrite(dirname(folder)),
  )

const canInstallInto = async (prefix: string): Promise<boolean> =>
  (await Promise.all(['lib/node_modules', 'bin'].map((folder) => canWrite(join(prefix, folder))))).every(Boolean)

/** Where Node.js belongs to the system, npm would fail for want of rights. */
const npmMayInstall = sharedRun(async (): Promise<boolean> => {
  if (platform.isWindows) return true
  const node = await locate('node')
  // There npm installs unless the user has named another folder, which is his own choice too. To ask it takes half a second.
  if (node && (await canInstallInto(dirname(dirname(node))))) return true
  const npm = await locate('npm')
  if (!npm) return true
  const answer = await outputOf(npm, ['prefix', '-g']).catch(() => undefined)
  // On a busy machine it may not answer in time; by default this is the folder that it came to itself.
  return canInstallInto(answer?.out.trim() || dirname(dirname(npm)))
})

async function toolStep({ site, packages }: (typeof TOOLS)[string]): Promise<InstallStep> {
  for (const [program, line] of MANAGERS) {
    const name = packages[program]
    if (!name || !(await locate(program))) continue
    const isRoot = process.getuid?.() === 0
    return { command: `${isRoot ? line.replaceAll('sudo ', '') : line} ${name}` }
  }
  return { site }
}

/** How the user comes to this program from what his computer has: each step works as it stands. */
export async function installStep(program: string): Promise<InstallStep> {
  const tool = Object.hasOwn(TOOLS, program) && TOOLS[program]
  if (tool) return toolStep(tool)
  if (!isHarnessId(program)) return {}
  const { install, installOnWindows, installWithoutNode, site } = harnessCaps(program)
  const lines = platform.isWindows ? [installOnWindows ?? install] : [install, installWithoutNode]
  for (const line of lines) {
    const starter = line?.split(' ', 1)[0]
    if (!line || !starter || !(await locate(starter))) continue
    const mine = NPM_LINE.test(line) && !(await npmMayInstall())
    return { command: mine ? line.replace(NPM_LINE, `$&${OWN_FOLDER} `) : line }
  }
  return NPM_LINE.test(install) ? { ...(await toolStep(TOOLS.node!)), first: 'Node.js' } : { site }
}

/**
 * Of these agent programs those that the user's terminals could not start. He may know them by an alias, or have set a
 * command of his own, which his shell judges.
 */
export async function missingPrograms(ids: readonly HarnessId[], settings: Partial<AppSettings>): Promise<HarnessId[]> {
  const lost = await Promise.all(
    ids.map(async (id) => programCommand(id, settings).trim().split(/\s/, 1)[0] === id && !(await locate(id)) && id),
  )
  const names = lost.filter((id) => id !== false)
  const known = names.length > 0 ? await platform.shellCommands(names, { shell: settings.shell }) : []
  return names.filter((id) => !known?.includes(id))
}

/** For whoever can only be told in words that the program is missing. */
export const missingProgram = async (program: string): Promise<string> =>
  `${harnessCaps(program).label} не установлен. ${installSentence(await installStep(program))}`
