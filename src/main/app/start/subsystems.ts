import { systemOpener } from '#desktop'
import { createControl } from '#main/app/control'
import { createNotices } from '#main/app/notices'
import { createScreenshots } from '#main/app/screenshots'
import { createAppTools } from '#main/assistant/app-tools'
import { createGlobalAgent } from '#main/assistant/global-agent'
import { createOwnAgent, createProjectFolder, workspacesRoot } from '#main/assistant/own-agent'
import { createWorkspaceAgents } from '#main/assistant/workspace-agents'
import { createGit } from '#main/base/git'
import { createSettingsInForce, filledProfiles, loopbackPorts, yeltoPath } from '#main/base/platform'
import type { Life, Subsystem } from '#main/base/subsystem'
import { createBrowserChecks } from '#main/browser/checks'
import { createBrowser } from '#main/browser/panes'
import { createBrowserRuns } from '#main/browser/runs'
import { createBrowserTools } from '#main/browser/tools'
import { createDiscovery } from '#main/library/discovery'
import { createExtensionSessions } from '#main/library/extension-sessions'
import { createExtensions } from '#main/library/extensions'
import { createLibrary } from '#main/library/items'
import { createAccount } from '#main/online/account'
import { createCommunity } from '#main/online/community'
import { createGames } from '#main/online/games'
import { createHosting } from '#main/online/hosting'
import { createBridgeThread, createRouter } from '#main/online/router'
import { createStatistics } from '#main/online/statistics'
import { createTelemetry } from '#main/online/telemetry'
import { createUpdates } from '#main/online/updates'
import { createPhone } from '#main/phone'
import type { AgentSession } from '#main/programs/chats'
import { createContinuation } from '#main/programs/continuation'
import { createConversations } from '#main/programs/conversations'
import { createEngines } from '#main/programs/engines'
import { createHandoffs } from '#main/programs/handoffs'
import { createBuildSpawnSpec, createHarness, launchServices, limitLine } from '#main/programs/harness'
import { createLimitFallback } from '#main/programs/limit-fallback'
import { createLimits } from '#main/programs/limits'
import { createNetwork, redactLoginTokens } from '#main/programs/network'
import { createBegunTexts, createPaneHands } from '#main/programs/pane-hands'
import { createRenewal } from '#main/programs/renewal'
import { createSessions, sessionRegistry } from '#main/programs/sessions'
import { createSignIn } from '#main/programs/sign-in'
import { createSkills } from '#main/programs/skills'
import { createSleep } from '#main/programs/sleep'
import { createSubAgents } from '#main/programs/sub-agents'
import { createTerminals, type LaunchStage } from '#main/programs/terminals'
import { createCopies, treesInThread } from '#main/project/copies'
import { createDesignNotes } from '#main/project/design-notes'
import { createFiles } from '#main/project/files'
import { createIntegrations } from '#main/project/integrations'
import { createProjectNotes } from '#main/project/notes'
import { createProjectSetup } from '#main/project/setup'
import { createChatService } from '#main/team/chat-service'
import { createExecutorClient } from '#main/team/executor-client'
import { createRoutines } from '#main/team/routines'
import { createTaskBoard } from '#main/team/task-board'
import { createTasks } from '#main/team/tasks'
import { createTeammates } from '#main/team/teammates'
import { createVoice } from '#main/voice'
import { createProfileData } from '#main/window/profile-data'
import { createShell } from '#main/window/shell'
import type { ChatSendResult } from '#shared/programs/chats'

export interface ApplicationPlace {
  /** The folder of the built programs and pages. */
  dist: string
  /** The profile's folder of the application's own files. */
  userData: string
}

/** A stage may be a guard: the application must not run with one left out. */
export function checkAllListed(subsystems: readonly Subsystem[], listed: LaunchStage[]): LaunchStage[] {
  const missing = subsystems
    .flatMap(({ stages = {} }) => Object.values(stages))
    .find((stage) => !listed.some((known) => known === stage))
  if (missing) throw new Error(`The launch stage "${missing.name}" is not in the list of stages`)
  return listed
}

/**
 * All subsystems of the main process, each after those that it uses. Listeners are called in this order too. A function
 * that leads to a later one stands only where its answer counts: the caller waits for it, and a failure stops him.
 */
export function createSubsystems({ dist, userData }: ApplicationPlace, life: Life) {
  const all: Subsystem[] = []
  const add = <S extends Subsystem>(subsystem: S): S => {
    all.push(subsystem)
    return subsystem
  }

  const settings = createSettingsInForce()
  add(createFiles({ userData, settings, trash: systemOpener.moveToTrash }))
  add(createSessions({ settings }))
  add(createEngines({ settings }))
  const shell = add(
    createShell({
      userData,
      settings,
      life,
      atWork: {
        agents: (): string[] => harness.atWork(limitFallback.isWaiting).map(copies.titleOf),
        forget: (): boolean => harness.atWork(limitFallback.isWaiting).some(harness.isGuessed),
        programs: async (): Promise<string[]> => {
          // It begins anew with the next start, unlike what an agent has left running, and counts as an agent while it prints.
          const isOwnCommand = (paneId: string) =>
            terminals.output.kindOf(paneId) === 'custom' && !harness.isForAgent(paneId)
          const inPanes = sleep.running((paneId) => !isOwnCommand(paneId))
          const [panes, chats] = await Promise.all([inPanes, threads.running()])
          return [
            ...panes.map(([paneId, program = 'не удалось узнать, выполняется ли что-нибудь']) => {
              return `${copies.titleOf(paneId)}: ${program}`
            }),
            ...chats.map((title) => `${title}: работа в фоне`),
          ]
        },
        chats: (): string[] => threads.atWork(),
        tasks: (): string[] => taskBoard.atWork(),
        downloads: (): string[] => browser.downloading(),
        publications: (): string[] => hosting.publishing(),
        profiles: filledProfiles,
        mayLeavePages: (window): Promise<boolean> => browser.mayLeavePages(window),
      },
    }),
  )
  add(createGit({ trusts: shell.trusts, hiddenWork: (worktree): Promise<string[]> => copies.hiddenWork(worktree) }))
  const stored = add(
    createProfileData({
      userData,
      settings,
      shell,
      life,
      hasPrograms: (profileId): Promise<boolean> => terminals.runsFor(profileId),
    }),
  )
  const terminals = add(
    createTerminals({
      pages: shell,
      desktop: () => shell.ui().desktop,
      settings,
      state: stored.state,
      quitting: life.quitting,
      buildSpawnSpec: createBuildSpawnSpec(launchServices(stored.keys)),
      historyFilters: [redactLoginTokens],
    }),
  )
  const subAgents = createSubAgents(terminals)
  const network = add(createNetwork({ settings, shell, stored, terminals }))
  add(createSignIn({ network }))
  /** Where services of this process and its programs listen. */
  const ownPorts = () => [...loopbackPorts(), ...network.tunnelPorts()]
  const limits = add(createLimits({ settings, shell, keys: stored.keys, network }))
  const account = add(createAccount({ stored, shell }))
  const { speaker } = add(createVoice({ userData, settings, shell, account }))
  const conversations = add(
    createConversations({
      sessionsDir: yeltoPath('sessions'),
      settings,
      state: stored.state,
      adapters: sessionRegistry,
      isPaneAlive: terminals.has,
      isLimitLine: (provider, line, next) => limitLine(provider, line, next, Date.now()) !== undefined,
      inChats: async (): Promise<(string | undefined)[]> =>
        (await threads.list()).map(({ nativeSessionId }) => nativeSessionId),
    }),
  )
  const harness = add(
    createHarness({
      settings,
      shell,
      stored,
      terminals,
      network,
      links: conversations.panes,
      goOnAnew: (paneId): Promise<boolean> => sleep.goOnAnew(paneId),
    }),
  )
  const paneHands = add(
    createPaneHands({
      shell,
      terminals,
      harness,
      runsIn: (paneId): Promise<string | undefined> => sleep.runsIn(paneId),
    }),
  )
  const begunTexts = add(createBegunTexts({ harness, terminals, stored }))
  const handoffs = add(createHandoffs({ settings, conversations, shell, stored, terminals, paneHands, network }))
  const limitFallback = add(
    createLimitFallback({ settings, shell, terminals, network, limits, conversations, harness, paneHands, handoffs }),
  )
  const continuation = add(createContinuation({ shell, terminals, harness, paneHands, conversations }))
  add(createRenewal({ network, terminals, harness, paneHands, continuation }))
  const sleep = add(
    createSleep({ settings, shell, terminals, network, harness, paneHands, limitFallback, continuation }),
  )
  const trees = treesInThread(dist)
  const copies = add(
    createCopies({
      shell,
      stored,
      terminals,
      harness,
      trees,
      continuation,
      conversations,
      trash: systemOpener.moveToTrash,
    }),
  )
  const extensions = add(
    createExtensions({
      dist,
      settings,
      shell,
      stored,
      stopDependents: (id): Promise<void> => extensionSessions.stopDependents(id),
    }),
  )
  const extensionSessions = add(
    createExtensionSessions({
      extensions,
      network,
      harness,
      keys: stored.keys,
      stored,
      terminals,
      endChat: (chatId): Promise<void> => threads.manager.endProgram(chatId, 'extension-disabled'),
      isTaskAtWork: (taskId): boolean => executor.isTaskAtWork(taskId),
      titleOf: {
        pane: copies.titleOf,
        chat: (chatId): string => threads.manager.list().find(({ id }) => id === chatId)?.title || 'без названия',
      },
    }),
  )
  const library = add(createLibrary({ dist, settings, shell, stored, network, copies }))
  const skills = add(
    createSkills({
      opener: systemOpener,
      changeProject: copies.changeProject,
      removedLibrarySkill: library.removedLibrarySkill,
    }),
  )
  add(createDiscovery({ dist, shell, stored, copies, library, ownPorts }))
  const agents = add(
    createTeammates({
      userData,
      settings,
      shell,
      network,
      async removeDependents(agentId) {
        // First what a full disk refuses: then the agent keeps its chats too.
        await routines.dropByAgent(agentId)
        await (await threads.chats()).removeAgentChats(agentId)
      },
    }),
  )
  const executor = add(createExecutorClient({ dist, settings, shell, network, extensionSessions, harness, library }))
  const threads = add(
    createChatService({
      settings,
      shell,
      terminals,
      extensionSessions,
      conversations,
      harness,
      agents,
      skills,
      library,
      agentSession: (...chat): Promise<AgentSession | undefined> => appTools.agentSession(...chat),
      executorChats: executor.chats,
      sendToTask: (message): Promise<ChatSendResult | undefined> => taskBoard.send(message),
    }),
  )
  const router = add(
    createRouter({
      startBridge: (host, view) => createBridgeThread(dist, host, view),
      shell,
      stored,
      network,
      account,
      harness,
      threads,
    }),
  )
  const routines = add(createRoutines({ settings, shell, agents, threads, harness, network }))
  const tasks = add(createTasks({ threads, trees, network, backgroundTasks: executor.tasks.known }))
  const taskBoard = add(createTaskBoard({ shell, tasks, background: executor.tasks }))
  const appTools = add(
    createAppTools({
      settings,
      shell,
      terminals,
      harness,
      paneHands,
      sleep,
      handoffs,
      conversations,
      sessions: sessionRegistry,
      agents,
      threads,
      routines,
      createFolder: (name) => createProjectFolder(name, workspacesRoot(settings.current().yeltWorkspacesRoot)),
    }),
  )
  const ownAgent = add(
    createOwnAgent({
      userData,
      settings,
      shell,
      terminals,
      network,
      harness,
      paneHands,
      threads,
      tasks: taskBoard,
      appTools,
      speaker,
      subAgents,
    }),
  )
  const workspaceAgents = add(
    createWorkspaceAgents({
      settings,
      stored,
      shell,
      terminals,
      network,
      harness,
      continuation,
      sleep,
      limitFallback,
      paneHands,
      speaker,
    }),
  )
  add(createGlobalAgent({ settings, shell, network, harness, workspaceAgents }))
  const browser = add(
    createBrowser({
      settings,
      stored,
      terminals,
      attention: harness.attention,
      shell,
      quitting: life.quitting,
      ownPorts,
    }),
  )
  const hosting = add(
    createHosting({
      dist,
      settings,
      shell,
      links: conversations.panes,
      keychain: stored.keychain,
      account,
      copies,
      routerKey: router.routerAppKey,
    }),
  )
  add(createGames({ dist, userData, network }))
  const community = add(createCommunity({ settings, shell, stored, account, terminals }))
  const phone = add(createPhone({ settings, attention: harness.attention, shell }))
  add(
    createDesignNotes({
      picksOf: async (paneId) => (await browser.agents()).picksFor(paneId),
      screenshotOf: browser.screenshotOf,
    }),
  )
  add(createBrowserChecks({ shell, agentTabs: browser.agents, webRules: browser.webRules }))
  const { runs } = add(createBrowserRuns({ settings, shell, stored, network, browser }))
  const browserTools = add(
    createBrowserTools({
      settings,
      shell,
      terminals,
      links: conversations.panes,
      browser,
      runs,
      families: [hosting.tools, phone.tools, community.gameTools],
    }),
  )
  add(
    createControl({
      ownAgent,
      subAgents,
      threads,
      conversations,
      copies,
      settings,
      shell,
      stored,
      terminals,
      harness,
      paneHands,
      begunTexts,
      continuation,
      browser,
    }),
  )
  const notices = add(
    createNotices({
      settings,
      life,
      shell,
      stored,
      terminals,
      harness,
      paneHands,
      tasks: [tasks, executor.tasks],
    }),
  )
  const { handleShotArgv } = add(createScreenshots({ settings, shell, harness, paneHands, notices }))
  add(createUpdates({ userData, shell }))
  add(createTelemetry({ userData, settings, terminals }))
  add(createProjectNotes({ join: copies.joinMemory }))
  add(createProjectSetup())
  add(createIntegrations({ keychain: stored.keychain }))
  add(createStatistics({ dist, userData, shell, network, account, terminals, skills, library }))

  // What happens before a pane's program starts, in this order. Each stage may amend the launch or refuse it.
  const stages = checkAllListed(all, [
    copies.stages.trust,
    copies.stages.parallel,
    network.stages.plan,
    threads.stages.paneCopy,
    handoffs.stages.account,
    continuation.stages.locate,
    // A conversation may go on in another folder.
    copies.stages.worktree,
    harness.stages.node,
    harness.stages.installed,
    harness.stages.opencodeVersion,
    harness.stages.codexStart,
    harness.stages.instructions,
    harness.stages.untrusted,
    browserTools.stages.browserTools,
    extensionSessions.stages.extensionSessions,
    harness.stages.attach,
    network.stages.way,
  ])
  add(terminals.createLauncher(stages))

  for (const { requests = {} } of all) shell.serve(requests)
  // The plans name the steps of all but the last: the first window waits for them.
  return { all, settings, shell, stored, terminals, continuation, handleShotArgv }
}

export type Subsystems = ReturnType<typeof createSubsystems>
