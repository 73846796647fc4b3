import { existsSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { claudeConfigJson, readForeignObject } from '#main/base/platform'
import { resolveSkillVisibilityPaths, setSkillVisibility } from '#main/programs/skills'
import type {
  AttachmentRoot,
  CatalogItem,
  InstalledSnapshot,
  InstallScope,
  ItemAttachment,
  VisibilityReply,
} from '#shared/library/items'
import { onAnsweringDisks } from '#shared/platform'
import { HARNESS_CAPS } from '#shared/programs/harness'
import type { CatalogCopy } from '../catalog/catalog-copy.ts'
import type { IndexEntry } from '../catalog/parts.ts'
import type { FindClaude, RunClaude } from '../claude-program.ts'
import type { SkillSwitch } from '../from-pages.ts'
import type { InstalledSkills, InstallLog } from '../install/install-log.ts'
import { mcpName, pluginName } from '../recipe.ts'
import {
  configuredMcpNames,
  hasMcpServer,
  hasPlugin,
  isDamaged,
  knownFolders,
  parsePluginList,
  pluginOf,
  projectFolders,
} from './configured.ts'
import { type LevelSkills, readLevel, readSkills } from './skill-folders.ts'

const INSTALLED_TTL_MS = 30_000

export interface InstalledDeps {
  getCatalog(): Promise<CatalogCopy>
  findClaude: FindClaude
  runClaude: RunClaude
  log: InstallLog
  /** The folders of all workspaces. */
  workspaceRoots(): readonly string[]
  changeProject<T>(root: string, paths: readonly string[], change: () => Promise<T>): Promise<T>
}

interface Found {
  mcpNames: readonly string[]
  pluginIds: readonly string[]
  skillSlugs: readonly string[]
  owners: LevelSkills['owners']
  installs: InstalledSkills
}

/** The catalog's items among what the agent programs have. */
function mapInstalledIds(index: Iterable<IndexEntry>, found: Found): string[] {
  const present = {
    'mcp-add-json': new Set(found.mcpNames.map((name) => name.toLowerCase())),
    plugin: new Set(found.pluginIds.map(pluginOf)),
    'skill-copy': new Set(found.skillSlugs.map((slug) => slug.toLowerCase())),
  }
  /** A skill of the user's own may have the same name. */
  const isItems = (id: string, name: string) => {
    const owners = found.owners.get(name) ?? []
    return owners.includes(id) || (owners.includes(undefined) && found.installs.hasAnywhere(id))
  }
  return [...index]
    .filter(({ id, via, name }) => present[via].has(name) && (via !== 'skill-copy' || isItems(id, name)))
    .map(({ id }) => id)
}

/** What of the catalog the agent programs have, read from their own configuration. */
export function createInstalled({
  getCatalog,
  findClaude,
  runClaude,
  log,
  workspaceRoots,
  changeProject,
}: InstalledDeps) {
  let cached: { key: string; snapshot: InstalledSnapshot } | undefined
  let running: { key: string; result: Promise<InstalledSnapshot> } | undefined

  async function scan(cwd: string | undefined): Promise<InstalledSnapshot> {
    const askedAt = Date.now()
    const program = await findClaude()
    // Claude Code names a folder by where its links lead.
    const folder = cwd && (await realpath(cwd).catch(() => cwd))
    const folders = await projectFolders(folder)
    const { states, owners } = await readSkills(folders)
    const installs = await log.skills()
    const mcpNames = await configuredMcpNames(folders)
    // Without the project's folder it still knows the user's own plugins.
    const place = folder && existsSync(folder) ? { cwd } : {}
    const listed = program && (await runClaude(program, ['plugin', 'list', '--json'], place))
    const pluginIds = listed ? parsePluginList(listed.stdout, folder) : []
    const degraded = !listed || (listed.code !== 0 && !(await readForeignObject(claudeConfigJson())))
    const skillSlugs = [...states.keys()]
    const found = { mcpNames, pluginIds, skillSlugs, owners, installs }
    return {
      ids: mapInstalledIds((await getCatalog()).index(), found),
      mcpNames,
      pluginIds,
      skillSlugs,
      skillStates: Object.fromEntries(states),
      degraded,
      checkedAt: program ? Date.now() : askedAt,
    }
  }

  /** A scan that began before a change may have missed it, so nobody joins or keeps it. */
  function invalidate() {
    cached = undefined
    running = undefined
  }

  async function attachedAt(item: CatalogItem, scope: InstallScope, root?: string) {
    const { via } = item.install
    if (via === 'mcp-add-json') return (await hasMcpServer(mcpName(item), scope, root)) && {}
    if (via === 'plugin') return (await hasPlugin(pluginName(item), scope, root)) && {}
    const { states, errors } = await readLevel(scope, root)
    const skillState = states.get(item.slug)
    const visibilityError = errors.get(item.slug)
    return skillState && { skillState, ...(visibilityError && { visibilityError }) }
  }

  const findItem = async (id: string) => (await getCatalog()).find(id)

  async function switchSkill({ itemId, scope, cwd, agent, enabled }: SkillSwitch): Promise<VisibilityReply> {
    const failed = (error: string): VisibilityReply => ({ ok: false, error })
    const item = await findItem(itemId)
    if (item?.install.via !== 'skill-copy') return failed('Эта позиция не является папочным скиллом.')
    const root = scope === 'project' ? cwd : undefined
    if (scope === 'project' && !root) return failed('Не указан корень воркспейса.')
    if (!agent) return failed('Неизвестный агент.')
    const target = { slug: item.slug, scope, root } as const
    const { claudeSkillFile, codexSkillFile } = resolveSkillVisibilityPaths(target)
    if (!existsSync(agent === 'claude' ? claudeSkillFile : codexSkillFile)) {
      return failed(`Копия скилла для ${HARNESS_CAPS[agent].short} не найдена.`)
    }
    const change = () => setSkillVisibility(target, agent, enabled)
    return root ? changeProject(root, ['.claude/settings.local.json'], change) : change()
  }

  return {
    invalidate,

    async list(cwd: string | undefined, force: boolean): Promise<InstalledSnapshot> {
      const key = cwd ?? ''
      const isCurrent = cached?.key === key && Math.abs(Date.now() - cached.snapshot.checkedAt) < INSTALLED_TTL_MS
      if (!force && cached && isCurrent) return cached.snapshot
      if (running?.key === key) return running.result
      const mine = { key, result: scan(cwd) }
      running = mine
      try {
        const snapshot = await mine.result
        if (running === mine) cached = { key, snapshot }
        return snapshot
      } finally {
        if (running === mine) running = undefined
      }
    },

    /** Where an item is attached: everywhere, and in which of these workspaces. */
    async attachments(itemId: string, roots: readonly AttachmentRoot[]): Promise<ItemAttachment[]> {
      const item = await findItem(itemId)
      if (!item) return []
      const places: ItemAttachment[] = []
      const everywhere = await attachedAt(item, 'user')
      if (everywhere) places.push({ scope: 'user', label: 'Везде', ...everywhere })
      for (const { id, name, root } of await onAnsweringDisks(roots)) {
        const here = root && (await attachedAt(item, 'project', root))
        if (here) places.push({ scope: 'project', workspaceId: id, label: name || root, ...here })
      }
      return places
    },

    /** In any folder that we know of; also where nobody can say, as in a workspace on a disk that is not there now. */
    async isAttached(item: CatalogItem): Promise<boolean> {
      const { via } = item.install
      const mayBeAt = async (scope: InstallScope, root?: string) =>
        (via !== 'skill-copy' && (await isDamaged(via, scope, root))) || (await attachedAt(item, scope, root))
      // That file names the folders.
      if ((await isDamaged('mcp-add-json', 'user')) || (await mayBeAt('user'))) return true
      const workspaces = workspaceRoots().filter(Boolean)
      const folders = [...new Set([...workspaces, ...(await knownFolders())])].filter(Boolean)
      const answering = await onAnsweringDisks(folders.map((root) => ({ root })))
      if (answering.length < folders.length || !workspaces.every((root) => existsSync(root))) return true
      for (const root of folders) if (await mayBeAt('project', root)) return true
      return false
    },

    async setSkillVisibility(request: SkillSwitch): Promise<VisibilityReply> {
      const reply = await switchSkill(request)
      invalidate()
      return reply
    },
  }
}
