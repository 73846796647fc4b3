// Small text files that git ignores, such as `.env`, set up the project on this machine. Each copy has its own, made from
// that of the main folder. What either side changes reaches the other: the user's changes when a pane starts or he answers
// its agent, those of an agent with its release.
import { isUtf8 } from 'node:buffer'
import { existsSync } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { ignoredAmong, isOfConan, safeFile } from '#main/base/git'
import { reviseFile } from '#main/base/platform'
import { orMissing, replaceText } from '#shared/platform'
import { hiddenIn } from '../excludes.ts'
import { isItsOwn } from '../mirror.ts'
import type { PaneCopy } from '../pane-copy.ts'
import { ownFolderOf } from '../reattachment.ts'
import { joinedLines } from '../text-merge.ts'
import { isForbidden } from './entries.ts'
import { haveSameValues, isOfUser, joinedChanges, OF_AGENTS, OF_JSON, withoutOtherValues } from './joined-changes.ts'
import { isBinary, MOST_BYTES_WITH_PATHS, movePaths } from './moved-paths.ts'
import { isOfMissingProject } from './native-projects.ts'

/** Permissions. */
const ALL = 0o777
const EXECUTABLE = 0o111

type Place = Pick<PaneCopy, 'repo' | 'copy' | 'createdAt'>

/**
 * What a test did to other small files, such as a database or a log, must not reach the user's. But Terraform's state tells
 * what has been built elsewhere: whoever lacks it builds, and pays for, all of it once more. In `.terraform` a file of the
 * same name says where to build, which an agent may have changed for a trial. And without the passwords in `key.properties`
 * the key by which an application is signed is of no use.
 */
const SETTINGS =
  /(?:^|\/)(?:[^/]*\.env(?:[._-][^/]*)?|\.envrc|\.npmrc|(?<!\.terraform\/)[^/]+\.tfstate(?:\.backup)?|(?:CLAUDE|AGENTS|GEMINI)(?:\.\w+)?\.md|[^/]*[._-]local(?:\.\w+)?|local[._-][^/]+|(?:key|keystore|signing)\.properties|CMakeUserPresets\.json)$/i

/** What `menuconfig` writes: by it firmware is built for the user's own board. What both have set there is as he has set it. */
const OF_MENUCONFIG = /(?:^|\/)(?:sdkconfig(?:\.(?!old$)[\w-]+)?|\.config)$/i

/** In these he sets keys too. They only follow him: what an agent sets there may be for its tests alone. */
const FOLLOWING =
  /(?:^|\/)(?:[^/]*(?:config|settings|secret|credential|token|keys?(?=\.))[^/]*\.\w+|[^/]+\.(?:tfvars|config)|profiles\.ya?ml)$/i

/** Claude Code's own checkouts. */
const WORKTREES = /(?:^|\/)\.claude\/worktrees(?:\/|$)/i

export const isSettings = (path: string): boolean =>
  [SETTINGS, OF_MENUCONFIG, OF_AGENTS].some((names) => names.test(path)) && !WORKTREES.test(path)

const OF_TERRAFORM = /\.tfstate(?:\.backup)?$/i
export const isStateOfTerraform = (path: string): boolean => OF_TERRAFORM.test(path) && isSettings(path)
/** Some kilobytes for each thing that it has built. Whatever else is so long is data. */
const MOST_BYTES_OF_STATE = 32 * 1024 * 1024

/** Nothing for what is no text or no setting, is missing, or only others may read. */
async function textAt(path: string): Promise<string | undefined> {
  const entry = await stat(path).catch(() => undefined)
  const most = OF_TERRAFORM.test(path) ? MOST_BYTES_OF_STATE : MOST_BYTES_WITH_PATHS
  if (!entry?.isFile() || entry.size > most || isOfConan(path)) return undefined
  const content = await readFile(path).catch((error: unknown) => {
    if (!isForbidden(error)) throw error
  })
  return !content || isBinary(content) || !isUtf8(content) ? undefined : content.toString()
}

export const isFollowing = (path: string): boolean => FOLLOWING.test(path) && !isSettings(path)

/** Without folders, databases and whatever else nothing can be joined of. */
export async function textsIn(folder: string, paths: readonly string[]): Promise<string[]> {
  const texts = await Promise.all(paths.map((path) => textAt(join(folder, path))))
  return paths.filter((_, at) => texts[at] !== undefined)
}

interface ReleasedSettings {
  released: string[]
  /** The user has changed them too, in the same places. */
  inTheWay: string[]
  /** The agent has changed values that the user had, and those stayed. */
  kept: string[]
}

/** The three versions of one file, all with the copy's paths: as it was when both sides were last the same, and as it is. */
interface Versions {
  common?: string
  main?: string
  own?: string
}

export class CopySettings {
  private readonly commonFolder: Promise<string>

  constructor(private readonly place: Place) {
    this.commonFolder = ownFolderOf(place.copy).then((folder) => join(folder, 'yelto-settings'))
    this.commonFolder.catch(() => {}) // who asks for it hears of it
  }

  /** Brings what the user has changed in these files of the main folder. What the agent has changed stays. */
  async bring(paths: readonly string[]): Promise<void> {
    const { copy } = this.place
    const settings = paths.filter(isSettings)
    // Where the copy lacks the rule that hides such a file, its agent would commit the user's keys.
    const following = await ignoredAmong(copy, paths.filter(isFollowing))
    const coming = settings.filter((path) => !existsSync(join(copy, path)))
    await hiddenIn(copy, coming)
    for (const path of [...settings, ...following]) {
      const coming = async () => {
        const { common, main, own } = await this.versionsOf(path)
        // The same again: the agent may have changed or deleted its own.
        if (main === undefined || main === common) return
        // Grown too long, or in another encoding: nobody can tell what the agent has there.
        if (own === undefined && existsSync(join(this.place.copy, path))) return
        const isUntouched = own === undefined || own === common
        if (!isUntouched && own !== main && following.has(path)) return
        const next = isUntouched ? main : own === main ? own : await this.joined(path, common ?? '', own, main)
        return next === undefined ? undefined : { next, isNew: next !== own, main }
      }
      // Claude Code notes a permission there just as the user gives it.
      await reviseFile(join(this.place.copy, path), coming, async ({ next, isNew, main }, check) => {
        const target = await safeFile(this.place.copy, path)
        if (isNew) await this.write(target, next, join(this.place.repo, path), check)
        await this.remember(path, main)
      })
    }
  }

  /** Brings what the agent has changed in these files of its copy to the main folder. */
  async release(paths: readonly string[]): Promise<ReleasedSettings> {
    const { repo, copy } = this.place
    const settings = paths.filter((path) => isSettings(path) && !isOfMissingProject(copy, repo, path))
    const outcome: ReleasedSettings = { released: [], inTheWay: [], kept: [] }
    await this.bring(paths)
    const back = movePaths(copy, repo)
    for (const path of settings) {
      const coming = async () => {
        const { common, main, own } = await this.versionsOf(path)
        if (own === undefined || own === common || own === main) return
        // In another encoding, or closed even to him: nobody can tell what would be lost.
        const isUnknown = main === undefined && existsSync(join(repo, path))
        // A link may lead to what the user has for all his projects.
        if (!isUnknown && main === common && (await isItsOwn(repo, join(repo, path)))) return { main, own }
        outcome.inTheWay.push(path)
      }
      await reviseFile(join(repo, path), coming, async ({ main, own }, check) => {
        const next = main === undefined ? own : withoutOtherValues(path, main, own)
        if (next !== main) {
          await this.write(await safeFile(repo, path), back(Buffer.from(next)).toString(), join(copy, path), check)
          await this.remember(path, next)
          outcome.released.push(path)
        }
        if (!haveSameValues(path, next, own)) outcome.kept.push(path)
      })
    }
    return outcome
  }

  /** Those that the agent has changed. */
  async changed(paths: readonly string[]): Promise<string[]> {
    const versions = await Promise.all(paths.map((path) => this.versionsOf(path)))
    return paths.filter((_, at) => ![versions[at]?.common, versions[at]?.main].includes(versions[at]?.own))
  }

  private async joined(path: string, common: string, own: string, main: string): Promise<string | undefined> {
    const joined = joinedChanges(path, common, own, main)
    if (joined !== undefined || OF_JSON.test(path) || !isOfUser(path)) return joined
    const which = OF_MENUCONFIG.test(path) ? ['--ours'] : []
    const text = await joinedLines(
      this.place.copy,
      [Buffer.from(main), Buffer.from(common), Buffer.from(own)],
      ...which,
    )
    return text?.toString()
  }

  private async versionsOf(path: string): Promise<Versions> {
    const { repo, copy, createdAt } = this.place
    const [remembered, main, own] = await Promise.all(
      [join(await this.commonFolder, path), join(repo, path), join(copy, path)].map(textAt),
    )
    // Copies of an older version remember nothing. There such a file was as old as the copy until somebody changed it. One that
    // the project lacks was moved in, with its own date.
    const isAsBrought = async () => ((await stat(join(copy, path))).mtimeMs <= createdAt ? own : undefined)
    const common = remembered ?? (own === undefined || main === undefined ? undefined : await isAsBrought())
    return { common, main: main && movePaths(repo, copy)(Buffer.from(main)).toString(), own }
  }

  /** What the user keeps from others on the machine, as his keys, stays so on both sides, whoever has written the file anew. */
  private async write(target: string, text: string, like: string, check: () => Promise<void>) {
    const [wanted, present] = await Promise.all([stat(like), orMissing(stat(target))])
    const mode = wanted.mode & ((present?.mode ?? ALL) | EXECUTABLE) & ALL
    await replaceText(target, text, { foreign: true, mode, check })
  }

  private remember = async (path: string, text: string) => replaceText(join(await this.commonFolder, path), text)
}
