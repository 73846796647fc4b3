import { desktopFolder } from '#desktop'
import { createProjectFolder, resolveBrain } from '#main/assistant/own-agent'
import type { WorkspaceAgentsService } from '#main/assistant/workspace-agents'
import { type Settings, yeltoPath } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import { findProgram, ownEnvironment } from '#main/programs/chats'
import type { Harness } from '#main/programs/harness'
import type { Network } from '#main/programs/network'
import type { Shell } from '#main/window/shell'
import type { WorkspaceReport } from '#shared/assistant'
import { idOrNothing, objectOrEmpty, onlyObjects, text } from '#shared/base'
import { pathKey } from '#shared/platform'
import { GlobalBrain } from './brain.ts'
import { GlobalAgent } from './global-agent.ts'

export interface GlobalAgentSubsystemDeps {
  settings: Settings
  shell: Pick<Shell, 'broadcast' | 'inPage'>
  network: Pick<Network, 'envForProvider'>
  harness: Pick<Harness, 'requests'>
  workspaceAgents: Pick<WorkspaceAgentsService, 'delegate'>
}

export function createGlobalAgent({ settings, shell, network, harness, workspaceAgents }: GlobalAgentSubsystemDeps) {
  let agent: GlobalAgent | undefined

  async function catalog() {
    const { workspaces } = objectOrEmpty(await shell.inPage('list', {}))
    return onlyObjects(workspaces).map(({ id, name, root, archived }) => ({
      id: text(id),
      name: text(name),
      root: text(root),
      archived: archived === true,
    }))
  }

  /** Made when a page first asks. */
  function global(): GlobalAgent {
    if (agent) return agent
    const projectsRoot = async () => settings.current().yeltWorkspacesRoot || desktopFolder()
    const brain = new GlobalBrain({
      folder: yeltoPath('global-agent', 'brain'),
      settings: () => resolveBrain(settings.current()),
      networkEnv: async (engine) => (await network.envForProvider(engine)) ?? undefined,
      baseEnv: ownEnvironment,
      locate: (name) => findProgram(name, { env: ownEnvironment() }),
      discoverModels: () => harness.requests['models:list']('codex', true),
    })
    agent = new GlobalAgent({
      path: yeltoPath('global-agent', 'chats.json'),
      enabled: () => settings.current().yeltEnabled,
      catalog,
      projectsRoot,
      createFolder: async (name) => createProjectFolder(name, await projectsRoot()),
      async createWorkspace(name, root) {
        const id = idOrNothing(
          objectOrEmpty(await shell.inPage('createWorkspaceBackground', { name, root })).workspaceId,
        )
        if (!id) throw new Error('Не удалось создать воркспейс')
        return id
      },
      delegate: workspaceAgents.delegate,
      ask: (...question) => brain.ask(...question),
      cancel: (chatId) => brain.cancel(chatId),
      publish: (state) => shell.broadcast('yelt:global', state),
      pathKey,
    })
    return agent
  }

  return {
    requests: {
      'yeltGlobal:get': () => global().view(),
      'yeltGlobal:create': () => global().create(),
      'yeltGlobal:rename': (id, title) => global().rename(id, title),
      'yeltGlobal:remove': (id) => global().remove(id),
      'yeltGlobal:submit': (id, message) => global().submit(id, message),
      'yeltGlobal:compact': (id) => global().compact(id),
      'yeltGlobal:stop': (id) => global().stop(id),
      'yeltGlobal:retrySave': () => global().retrySave(),
    },
    quit: { kills: [{ name: 'globalAgent', run: () => agent?.dispose() }] },
    /** For the agents of workspaces. */
    onReport: async (report: WorkspaceReport) => global().onReport(report),
  } satisfies Subsystem & Record<string, unknown>
}
