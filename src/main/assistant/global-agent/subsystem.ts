import { desktopFolder } from '#desktop'
import {
  brainChoices,
  createProjectFolder,
  makeProjectFolder,
  resolveBrain,
  workspacesRoot,
} from '#main/assistant/own-agent'
import type { WorkspaceAgentsService } from '#main/assistant/workspace-agents'
import { type Settings, yeltoPath } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import type { Harness } from '#main/programs/harness'
import type { Network } from '#main/programs/network'
import type { Shell } from '#main/window/shell'
import { pathKey } from '#shared/platform'
import { GlobalBrain } from './brain.ts'
import { GlobalAgent } from './global-agent.ts'
import { followChats } from './news.ts'

export interface GlobalAgentSubsystemDeps {
  settings: Settings
  shell: Pick<Shell, 'broadcast' | 'inPage'>
  network: Pick<Network, 'envForProvider' | 'choicesMade' | 'getPolicy'>
  harness: Pick<Harness, 'listModels'>
  workspaceAgents: Pick<WorkspaceAgentsService, 'delegate' | 'hasResumed' | 'mayGoOn' | 'on'>
}

export function createGlobalAgent({ settings, shell, network, harness, workspaceAgents }: GlobalAgentSubsystemDeps) {
  let agent: GlobalAgent | undefined

  const newsIn = followChats()

  /** Made when a page first asks. */
  function global(): GlobalAgent {
    if (agent) return agent
    const projectsRoot = async () => workspacesRoot(settings.current().yeltWorkspacesRoot, await desktopFolder())
    const brain = new GlobalBrain({
      folder: yeltoPath('global-agent', 'brain'),
      settings: () => resolveBrain(settings.current()),
      envForProvider: network.envForProvider,
      discoverModels: () => harness.listModels('codex', true),
    })
    agent = new GlobalAgent({
      folder: yeltoPath('global-agent', 'chats'),
      enabled: () => settings.current().yeltEnabled,
      catalog: async () => (await shell.inPage('list', {})).workspaces,
      projectsRoot,
      createFolder: async (name) => createProjectFolder(name, await projectsRoot()),
      makeFolder: makeProjectFolder,
      async createWorkspace(name, root) {
        const { workspaceId } = await shell.inPage('createWorkspaceBackground', { name, root })
        if (!workspaceId) throw new Error('Не удалось создать воркспейс')
        return workspaceId
      },
      delegate: workspaceAgents.delegate,
      hasResumed: workspaceAgents.hasResumed,
      mayGoOn: workspaceAgents.mayGoOn,
      ask: (...question) => brain.ask(...question),
      choices: () => brainChoices(settings.current(), network),
      publish: (state) => shell.broadcast('yelt:global', newsIn(state)),
      pathKey,
    })
    return agent
  }

  settings.on('saved', (now, before) => {
    if (before.yeltEnabled && !now.yeltEnabled) void agent?.switchOff()
  })
  workspaceAgents.on('report', (report) => {
    global()
      .onReport(report)
      .catch((error) => console.error('[YeltoAgent/global] отчёт не сохранён', error))
  })
  workspaceAgents.on('unasked', (taskId, goesOn) => void global().onUnasked(taskId, goesOn))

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
  } satisfies Subsystem
}
