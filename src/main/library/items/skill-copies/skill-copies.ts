import { existsSync } from 'node:fs'
import { readdir, readFile, readlink, rm, writeFile } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { networkReason } from '#main/base/http'
import { INSTALL_MARKER, moveToSkillBackup, skillBackups } from '#main/programs/skills'
import { objectOrEmpty, parsedOrNothing } from '#shared/base'
import type { CatalogItem, InstallRequest } from '#shared/library/items'
import { fileDigest, sha256 } from '#shared/platform'
import { COPIED, type InstalledSkills, type InstallLog, REMOVED } from '../install/install-log.ts'
import { Refusal, type Report } from '../install/outcome.ts'
import { projectFolders } from '../installed/configured.ts'
import { downloadSkill } from './download.ts'
import { projectSkillPaths, type SkillFolders, skillTargetDirs, sortFolders } from './places.ts'
import { skillSource } from './source.ts'
import { createSkillSwap } from './swap.ts'

/** Where Claude Code keeps a project's switches for skills. */
const SWITCHES_FILE = join('.claude', 'settings.local.json')
const OPERATION_ID = /^[0-9a-f-]{36}$/i

export interface SkillCopiesDeps {
  log: InstallLog
  /** Where folder swaps are written down while they run. */
  notes: string
  /** Runs a change of a project's files, and brings it into the copies that agents work in. */
  changeProject<T>(root: string, paths: readonly string[], change: () => Promise<T>): Promise<T>
  /** Clears the switches and the limit of a skill that goes; throws when the switches stay. */
  removeAccess(skill: Pick<InstallRequest, 'scope' | 'workspaceId'> & { slug: string; root?: string }): Promise<void>
}

/** Over the names and the contents of all files. Scripts of a skill leave folders behind when they run. */
async function filesDigest(folder: string): Promise<string> {
  const lines: string[] = []
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name)
    const name = relative(folder, path)
    if (entry.isDirectory() || name === INSTALL_MARKER || name.includes('__pycache__')) continue
    lines.push(`${name}\0${entry.isSymbolicLink() ? await readlink(path) : await fileDigest(path)}`)
  }
  return sha256(lines.sort().join('\n'))
}

/** The user or an agent has written there since the install, or nobody can tell. */
async function mayHaveOwnText(folder: string): Promise<boolean> {
  const marker = await readFile(join(folder, INSTALL_MARKER), 'utf8').catch(() => '')
  return objectOrEmpty(parsedOrNothing(marker)).files !== (await filesDigest(folder).catch(() => ''))
}

const discard = async (folder: string, target = folder): Promise<void> => {
  if (existsSync(folder) && (await mayHaveOwnText(folder)))
    await moveToSkillBackup(folder, target.split(/[/\\]/).at(-1))
  else await rm(folder, { recursive: true, force: true })
}

/** Where else agents find the item that work in the project's folder. */
async function foundElsewhere(item: CatalogItem, cwd: string, installs: InstalledSkills): Promise<string | undefined> {
  const [, ...above] = await projectFolders(cwd)
  for (const folder of [undefined, ...above]) {
    const scope = folder === undefined ? 'user' : 'project'
    const folders = skillTargetDirs(item, scope, folder)
    const [found] = folders ? (await sortFolders(folders, item.id, scope, installs)).owned : []
    if (found) return found
  }
}

/** For the user, when one of these folders is kept. */
async function keptNote(folders: readonly string[]): Promise<string> {
  const isKept = (await Promise.all(folders.map(mayHaveOwnText))).includes(true)
  return isKept ? `. Прежняя папка сохранена в ${skillBackups()}` : ''
}

/** Skills of the catalog: equal folders for Claude Code and Codex, fetched from the repository that publishes them. */
export function createSkillCopies({ log, notes, changeProject, removeAccess }: SkillCopiesDeps) {
  const swap = createSkillSwap({ notes, discard })

  const inPlace = <T>({ slug }: CatalogItem, { scope, cwd }: InstallRequest, change: () => Promise<T>): Promise<T> =>
    scope === 'project' && cwd ? changeProject(cwd, [...projectSkillPaths(slug), SWITCHES_FILE], change) : change()

  /** Fetches the skill, then has it put where it belongs. */
  async function fetchSkill(
    item: CatalogItem,
    signal: AbortSignal,
    { report, marker }: { report: Report; marker: boolean },
    put: (folder: string) => Promise<void>,
  ): Promise<void> {
    const source = skillSource(item)
    if (!source) throw new Error('источник скилла не распознан')
    report('download', `Скачиваем ${item.slug} (${source.sha.slice(0, 7)})…`)
    const staged = await downloadSkill(item.slug, source, signal)
    try {
      report('download', `Получено файлов: ${staged.files}`)
      if (marker) {
        const installedAt = new Date().toISOString()
        const files = await filesDigest(staged.folder)
        const text = JSON.stringify({ itemId: item.id, sha: source.sha, installedAt, files })
        await writeFile(join(staged.folder, INSTALL_MARKER), text)
      }
      await put(staged.folder)
    } finally {
      await staged.remove()
    }
  }

  async function replace(targets: readonly string[], folder: string, signal: AbortSignal): Promise<void> {
    signal.throwIfAborted()
    await swap.replace(targets, folder)
  }

  async function recordInstall(item: CatalogItem, request: InstallRequest, folders: SkillFolders, failure?: string) {
    const { url = '', sha = '' } = item.install.via === 'skill-copy' ? (item.install.source ?? {}) : {}
    await log.add({
      action: 'install',
      itemId: item.id,
      scope: request.scope,
      workspaceId: request.workspaceId,
      cmd: `${COPIED}${url}@${sha.slice(0, 7)} → ${folders.join(' + ')}`,
      exitCode: failure === undefined ? 0 : 1,
      stderrTail: failure,
    })
  }

  return {
    recover: swap.recover,

    async install(item: CatalogItem, request: InstallRequest, signal: AbortSignal, report: Report): Promise<void> {
      const folders = skillTargetDirs(item, request.scope, request.cwd)
      if (!folders) throw new Refusal('inputs', 'Не удалось определить папку установки.')
      const { owned, foreign } = await sortFolders(folders, item.id, request.scope, await log.skills())
      if (foreign[0]) {
        const text = `Папка ${foreign[0]} уже есть и поставлена не из Библиотеки. Не заменяю её: переименуйте или удалите её сами.`
        report('error', text)
        throw new Refusal('failed', text)
      }
      let kept = ''
      try {
        await fetchSkill(item, signal, { report, marker: true }, (folder) =>
          // Other changes of the project wait for this one, but not for the network.
          inPlace(item, request, async () => {
            kept = await keptNote(owned)
            await replace(folders, folder, signal)
          }),
        )
      } catch (error) {
        const failure = signal.aborted ? 'установка отменена' : networkReason(error) || 'не удалось скачать скилл'
        await recordInstall(item, request, folders, failure)
        report(signal.aborted ? 'cancelled' : 'error', failure)
        throw new Refusal(signal.aborted ? 'cancelled' : 'failed', failure)
      }
      await recordInstall(item, request, folders)
      report('done', `Скилл для Claude и Codex на месте${kept}`)
    },

    async remove(item: CatalogItem, request: InstallRequest, report: Report): Promise<void> {
      const { scope, cwd, workspaceId } = request
      const folders = skillTargetDirs(item, scope, cwd)
      if (!folders) throw new Refusal('inputs', 'Не удалось определить папку скилла.')
      const installs = await log.skills()
      const { owned, foreign } = await sortFolders(folders, item.id, scope, installs)
      const isHere = owned.length + foreign.length > 0
      const elsewhere = !isHere && scope === 'project' && cwd && (await foundElsewhere(item, cwd, installs))
      if (elsewhere) throw new Refusal('failed', `Здесь этого скилла нет, агенты берут его из ${elsewhere}`)
      if (foreign.length > 0 && owned.length === 0) {
        throw new Refusal(
          'failed',
          'Эта папка создана не Библиотекой (ваш собственный скилл с тем же именем) — не удаляю. Удалите её вручную, если она не нужна.',
        )
      }
      let kept = ''
      await inPlace(item, request, async () => {
        // Those of a skill of the user's own stay with it.
        if (foreign.length === 0) await removeAccess({ slug: item.slug, scope, root: cwd, workspaceId })
        kept = await keptNote(owned)
        // One after the other: both may be one folder through a link, which is gone then.
        for (const folder of owned) await discard(folder)
      })
      await log.add({
        action: 'uninstall',
        itemId: item.id,
        scope,
        workspaceId,
        cmd: `${REMOVED}${folders.join(' + ')}`,
        exitCode: 0,
      })
      report('done', `Скилл удалён${kept}`)
    },

    /** Puts exactly the files of a skill into a folder of their own, for a look at it before anything is installed. */
    async stage(item: CatalogItem, destination: string, operationId: string, signal: AbortSignal): Promise<void> {
      if (!skillSource(item) || !OPERATION_ID.test(operationId)) {
        throw new Error('Для автоподбора нужен закреплённый коммит источника')
      }
      const quiet = { report: () => {}, marker: false }
      await fetchSkill(item, signal, quiet, (folder) => replace([destination], folder, signal)).catch((cause) => {
        throw new Error('Не удалось подготовить закреплённый скилл', { cause })
      })
    },
  }
}

export type SkillCopies = ReturnType<typeof createSkillCopies>
