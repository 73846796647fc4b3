import { stat } from 'node:fs/promises'
import type { AppPage } from '#desktop'
import type { AppTools } from '#main/assistant/app-tools'
import { type Settings, yeltoPath } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import { systemClock } from '#main/base/timing'
import type { Harness } from '#main/programs/harness'
import type { Network } from '#main/programs/network'
import { abortEngine, runEngine } from '#main/programs/one-shot'
import type { PaneHands } from '#main/programs/pane-hands'
import type { Voice } from '#main/voice'
import type { Shell } from '#main/window/shell'
import { SAY_PLAN_ID } from '#shared/assistant'
import { text, textOrEmpty } from '#shared/base'
import { workChoices } from './brain.ts'
import { loadGrammar } from './commands/grammar.ts'
import { OwnAgent, type OwnAgentDeps } from './own-agent.ts'
import { createProjectFolder, workspacesRoot } from './project-folder.ts'
import { createAgentRuns } from './runs/index.ts'
import { describeAgents, type StatusesDeps } from './statuses.ts'
import { createWindowCommands } from './window-commands.ts'

export interface OwnAgentSubsystemDeps
  extends Pick<OwnAgentDeps, 'subAgents'>,
    Pick<StatusesDeps, 'terminals' | 'threads' | 'tasks'> {
  harness: StatusesDeps['harness'] & Pick<Harness, 'programInTerminal'>
  /** Here agent programs work, and leave their temporary files. */
  userData: string
  settings: Settings
  shell: Pick<Shell, 'broadcast' | 'inPage' | 'ui'>
  network: Pick<Network, 'envForProvider' | 'choicesMade'>
  paneHands: Pick<PaneHands, 'submit'>
  appTools: Pick<AppTools, 'runSession' | 'on'>
  speaker: Voice['speaker']
}

const isFolder = (path: string) =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  )

/** The application's own agent: commands in plain Russian become work on the application. */
export function createOwnAgent(deps: OwnAgentSubsystemDeps) {
  const { userData, settings, shell, network, harness, paneHands, appTools, speaker } = deps
  /** The last command was spoken, and so are the answers to it. */
  let spokenTo = false
  /** The page that gave it. */
  let asker: AppPage | undefined

  const emit: OwnAgentDeps['emit'] = (event) => {
    // A line without a plan belongs to the last command: each window would add it to the chats, which they share.
    if (event.planId === SAY_PLAN_ID && asker && !asker.isDestroyed()) asker.send('yelt:event', event)
    else shell.broadcast('yelt:event', event)
    if (!spokenTo || !settings.current().yeltVoiceReply) return
    const isResult = event.phase === 'done' || event.phase === 'error'
    if (isResult || event.say) speaker.say(event.text, isResult ? 'high' : 'normal')
  }
  const agent = new OwnAgent({
    ...deps,
    runs: createAgentRuns(),
    settings: settings.current,
    inPage: shell.inPage,
    createFolder: (name) => createProjectFolder(name, workspacesRoot(settings.current().yeltWorkspacesRoot)),
    folderExists: isFolder,
    grammar: () => loadGrammar(yeltoPath('yelt-grammar.json')),
    describeAgents: () => describeAgents({ ...deps, inPage: shell.inPage }),
    asksHuman: (paneId) => harness.prompts.asksHuman(paneId),
    programIn: harness.programInTerminal,
    submit: paneHands.submit,
    envFor: network.envForProvider,
    choices: () => workChoices(settings.current(), network),
    cwd: userData,
    runEngine,
    abortPlanner: () => abortEngine('yelt'),
    openSession: appTools.runSession,
    emit,
    clock: systemClock,
  })
  const windows = createWindowCommands({
    agent,
    mainPage: () => shell.ui().windows.main()?.page,
    now: systemClock.now,
  })
  settings.on('saved', (now, before) => {
    if (before.yeltEnabled && !now.yeltEnabled) agent.switchOff()
  })
  appTools.on('said', (text) =>
    emit({ planId: agent.currentAgentPlanId() ?? SAY_PLAN_ID, phase: 'step', step: 0, total: 0, text, say: true }),
  )

  return {
    requests: {
      'yelt:submit'(command, page) {
        speaker.stop()
        spokenTo = command.source === 'voice'
        asker = page
        const { contextWorkspaceId, chatId, before } = command
        const place = { contextWorkspaceId: textOrEmpty(contextWorkspaceId), chatId: textOrEmpty(chatId) }
        const source = spokenTo ? 'voice' : 'text'
        return windows.submit({ ...place, text: text(command.text), before: textOrEmpty(before), source }, page)
      },
      'yelt:beside': (command, workspaceId) => agent.beside(command, workspaceId),
      'yelt:underWay': windows.underWay,
      'yelt:confirm': (planId) => agent.confirm(planId),
      'yelt:cancel': windows.cancel,
      'yelt:status': () => agent.status(),
      'yelt:openAgent'() {
        const { windows: open } = shell.ui()
        const main = open.main()
        if (!main) return
        open.raiseMain()
        main.page.send('yelt:openAgent', null)
      },
    },
    quit: { kills: [{ name: 'yeltAgent', run: () => void agent.cancel() }] },
    submit: (command: Parameters<OwnAgent['submit']>[0]) => agent.submit(command),
  } satisfies Subsystem & Record<string, unknown>
}

export type OwnAgentService = ReturnType<typeof createOwnAgent>
