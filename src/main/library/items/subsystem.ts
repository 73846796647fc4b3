import type { AppPage } from '#desktop'
import { configuration, type Settings, yeltoPath } from '#main/base/platform'
import { lazy, type Subsystem } from '#main/base/subsystem'
import type { Network } from '#main/programs/network'
import { removeSkillReach, removeSkillVisibility } from '#main/programs/skills'
import type { Copies } from '#main/project/copies'
import type { ProfileData } from '#main/window/profile-data'
import type { Shell } from '#main/window/shell'
import { createEvents } from '#shared/base'
import type { CatalogItem, InstallScope } from '#shared/library/items'
import type { LoadedState } from '#shared/window/state'
import { catalogFolder } from './catalog/cache.ts'
import { createCatalog } from './catalog/catalog.ts'
import { readInThread } from './catalog/reader-thread.ts'
import { createClaudeRunner, resolveClaudeBinary } from './claude-program.ts'
import { attachmentRoots, installRequest, skillSwitch } from './from-pages.ts'
import { createImport } from './import/import.ts'
import { createInstallLog, REMOVED } from './install/install-log.ts'
import { createInstaller } from './install/installer.ts'
import type { Report } from './install/outcome.ts'
import { createInstalled } from './installed/installed.ts'
import { createSkillCopies } from './skill-copies/skill-copies.ts'

/** The first minutes belong to what the user does. */
const UPKEEP_AFTER_MS = 20_000

export interface LibraryDeps {
  /** The folder of the built programs. */
  dist: string
  settings: Settings
  shell: Pick<Shell, 'broadcast'>
  stored: Pick<ProfileData, 'on' | 'keys' | 'keychain'>
  network: Pick<Network, 'envForLocalWork'>
  copies: Pick<Copies, 'changeProject'>
}

interface LibraryEvents {
  installed: [itemId: string]
  /**
   * An agent program has other servers or plugins, in this folder or everywhere. Those that run don't know of them. `added`:
   * none was taken away.
   */
  configured: [root?: string, added?: boolean]
}

/** The catalog of MCP servers, plugins and skills, and their way into the agent programs. */
export function createLibrary(
  { dist, settings, shell, stored, network, copies }: LibraryDeps,
  read = readInThread(dist),
) {
  const events = createEvents<LibraryEvents>('library')
  const catalog = createCatalog({
    folder: catalogFolder(),
    addresses: configuration.libraryCatalog,
    read,
  })
  const findItem = async (id: string): Promise<CatalogItem | undefined> => (await catalog.get()).find(id)
  const runClaude = createClaudeRunner(() => network.envForLocalWork('claude'))
  const findClaude = () => resolveClaudeBinary(settings.current().claudeCmd)
  const { changeProject } = copies
  const configured = (root?: string, added?: boolean) => events.emit('configured', root, added)

  let roots: string[] = []
  const noteRoots = ({ workspaces }: LoadedState) => {
    roots = workspaces.map(({ root }) => root).filter(Boolean)
  }
  stored.on('workspacesLoaded', noteRoots)
  stored.on('workspacesSaved', noteRoots)

  const parts = lazy(() => {
    const log = createInstallLog(yeltoPath('library-audit.log'))
    const skills = createSkillCopies({
      log,
      notes: yeltoPath('skill-swaps'),
      changeProject,
      async removeAccess({ workspaceId, ...target }) {
        const reply = await removeSkillVisibility(target)
        if (!reply.ok) throw new Error(reply.error)
        removeSkillReach(target.slug, target.scope === 'project' ? 'workspace' : 'user', workspaceId)
      },
    })
    const installed = createInstalled({
      getCatalog: catalog.get,
      findClaude,
      runClaude,
      log,
      workspaceRoots: () => roots,
      changeProject,
    })
    const installer = createInstaller({
      findItem,
      findClaude,
      runClaude,
      log,
      skills,
      keys: stored.keys,
      canSeal: () => stored.keychain.available(),
      changeProject,
      isAttached: installed.isAttached,
      invalidate: installed.invalidate,
      configured,
      replaced: yeltoPath('replaced-servers'),
    })
    return { log, skills, installed, installer }
  })

  /** The version that pages were last told of, or found by asking. */
  let announced = ''
  function announce(version: string, isNews: boolean) {
    if (isNews && version !== announced) shell.broadcast('catalog:changed', { version })
    announced = version
  }
  async function upkeep() {
    const newer = await catalog.prefetch()
    if (newer) announce(newer.version, true)
    await parts().installer.forgetKeysOfRemoved()
  }

  const reportTo =
    (page: AppPage, itemId: string): Report =>
    (phase, line) => {
      if (!page.isDestroyed()) page.send('library:progress', { itemId, phase, line })
    }

  let upkeepTimer: NodeJS.Timeout | undefined
  const subsystem = {
    requests: {
      ...createImport({ route: network.envForLocalWork, findClaude, changeProject, configured }),
      'catalog:list': async (force) => (await catalog.get(force)).reply(),
      'catalog:part': (copy, part) => catalog.partText(copy, part) ?? null,
      'catalog:stamp': catalog.stamp,
      async 'catalog:refresh'() {
        const copy = await catalog.get(true)
        announce(copy.version, copy.source === 'network')
        return copy.reply()
      },
      'library:installed': (cwd, force) => parts().installed.list(cwd, force ?? false),
      async 'library:install'(raw, page) {
        const request = installRequest(raw)
        const result = await parts().installer.install(request, reportTo(page, request.itemId))
        if (result.ok) events.emit('installed', result.itemId)
        return result
      },
      'library:uninstall'(raw, page) {
        const request = installRequest(raw)
        return parts().installer.uninstall(request, reportTo(page, request.itemId))
      },
      'library:preview': (raw) => parts().installer.preview(installRequest(raw)),
      'library:cancel': (itemId) => parts().installer.cancel(itemId),
      'library:publishing': () => configuration.developersPage,
      'library:auditPath': () => parts().log.path,
      'library:attachments': (itemId, places) => parts().installed.attachments(itemId, attachmentRoots(places)),
      'library:setSkillVisibility': (raw) => parts().installed.setSkillVisibility(skillSwitch(raw)),
    },
    start: [
      {
        name: 'library',
        after: ['window'],
        run() {
          if (!configuration.smoke) upkeepTimer = setTimeout(upkeep, UPKEEP_AFTER_MS).unref()
          return parts().installer.recover()
        },
      },
    ],
    quit: { first: [{ name: 'library', run: () => clearTimeout(upkeepTimer) }] },
  } satisfies Subsystem

  return {
    ...subsystem,
    on: events.on,
    configured,
    getCatalog: catalog.get,
    findItem,
    /** Whether any project may use the item, which needn't be in the catalog. */
    isAttached: (item: CatalogItem) => parts().installed.isAttached(item),
    cancelInstall: (itemId: string) => parts().installer.cancel(itemId),
    /** The user has deleted this skill himself, or written over it: from now on its folders are his own. */
    async removedLibrarySkill(itemId: string, scope: InstallScope, folders: readonly string[]): Promise<void> {
      const { log, installed } = parts()
      await log.add({ action: 'uninstall', itemId, scope, cmd: REMOVED + folders.join(' + '), exitCode: 0 })
      installed.invalidate()
    },
    /** Puts the files of a skill into a folder of its own; `cancelInstall` stops it by "discovery:" and the operation. */
    stageDiscoverySkill: (item: CatalogItem, destination: string, operationId: string) =>
      parts().installer.cancellable(`discovery:${operationId}`, (signal) =>
        parts().skills.stage(item, destination, operationId, signal),
      ),
  }
}

export type Library = ReturnType<typeof createLibrary>
