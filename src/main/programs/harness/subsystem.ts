import { rmSync } from 'node:fs'
import { networkInterfaces } from 'node:os'
import { setTimeout as pause } from 'node:timers/promises'
import type { Keychain } from '#desktop'
import { configuration, removeHalfServers, type Settings, yeltoDir } from '#main/base/platform'
import {
  claudeIn,
  claudeVersion,
  optionsUnknownTo,
  withAllRightsOffered,
  withPresentInstructions,
} from '#main/base/processes'
import type { Subsystem } from '#main/base/subsystem'
import { systemClock } from '#main/base/timing'
import type { PaneLinks } from '#main/programs/conversations'
import { type Network, ownService } from '#main/programs/network'
import { locateClaudeSession } from '#main/programs/sessions'
import type { Launch, LaunchStage, Terminals } from '#main/programs/terminals'
import type { ProfileData } from '#main/window/profile-data'
import type { Shell } from '#main/window/shell'
import { createEvents } from '#shared/base'
import { platform } from '#shared/platform'
import { asWritten, behindQueued, type SpawnOptions } from '#shared/programs/terminals'
import { createAgentControl } from './agent-control.ts'
import { createAgentService } from './agent-service.ts'
import { createOpencodeChoices } from './choices/opencode.ts'
import { createProgramChoices } from './choices/program-choices.ts'
import { syncClaudeHooks } from './claude-hooks.ts'
import { awaitCodex } from './codex-start.ts'
import type { HarnessEvents } from './events.ts'
import { longCommandFile } from './long-command.ts'
import { refuseMissing } from './missing-program.ts'
import { createModelsList } from './models/catalog.ts'
import { createOpenCodeConnection } from './opencode-connection.ts'
import { awaitOpencodeVersion } from './opencode-version.ts'
import { paneServersFile, paneSettingsFile } from './pane-claude-settings.ts'
import { isShellPane, isUnknownProgram, paneHarness } from './pane-harness.ts'
import { firstProcessNote, folderInPane, programInShell } from './prompts/waiting-shell.ts'
import type { AutoContinueDeps } from './resume/auto-continue.ts'
import { createVendorOnline, type VendorOnlineDeps } from './resume/vendor-online.ts'
import { claudeInputEmpty } from './screens/claude.ts'
import { screenOf } from './screens/programs.ts'
import { filled } from './screens/rows.ts'
import { AgentStatuses, isOpenQuestion } from './status/statuses.ts'
import { createPaneTitles } from './titles/pane-titles.ts'
import { lastExchangeFromTranscript, readQueuedClaudePrompts } from './transcripts/claude-transcript.ts'
import { keepFromProject } from './untrusted.ts'

/** `pane:awaitReady` polls for the process: its launch may still be under way. */
const PROCESS_POLL_MS = 100
const PROCESS_POLLS = 150

export interface HarnessDeps {
  settings: Settings
  shell: Pick<Shell, 'broadcast' | 'inPage'>
  stored: { keychain: Keychain } & Pick<ProfileData, 'on' | 'keysSettled'>
  terminals: Terminals
  links: Pick<PaneLinks, 'paneSession' | 'holderOf' | 'noteSession' | 'noteFile'>
  network: Pick<Network, 'envForProvider' | 'onRouter' | 'routerReachable' | 'lacksVpn'> & VendorOnlineDeps['network']
  goOnAnew: AutoContinueDeps['goOnAnew']
}

/** What the pane's record tells of its session. */
type SavedSession = Partial<Pick<SpawnOptions, 'agentSessionId' | 'cwd'>>

const networkUp = () =>
  Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal))

/** The agent programs in panes: how they are launched, what they do now, and how a prompt reaches them safely. */
export function createHarness({ settings, shell, stored, terminals, links, network, goOnAnew }: HarnessDeps) {
  const events = createEvents<HarnessEvents>('harness')
  const statuses = new AgentStatuses()
  const titles = createPaneTitles({ settings, inPage: shell.inPage, links })
  const online = createVendorOnline({ networkUp, network, endpoints: configuration.modelServices, ownService })
  const { prompts, starts, autoContinue }: ReturnType<typeof createAgentControl> = createAgentControl({
    settings,
    terminals,
    statuses,
    links,
    online,
    goOnAnew,
    callHuman(paneId, text) {
      attention.attentionPush({ kind: 'pane', refId: paneId, title: 'Агент ждёт', text, reason: 'waiting' })
      // The agent may ask something else by now.
      return () =>
        attention.attentionWaits('pane', paneId)?.text === text && attention.attentionDropWaiting('pane', paneId)
    },
    showsOtherSession: (paneId) => agents.showsOtherSession(paneId),
    router: network,
  })
  const agents = createAgentService({
    broadcast: shell.broadcast,
    events,
    terminals,
    statuses,
    links,
    titles,
    prompts,
    autoContinue,
  })
  const { attention, runtime, outlived, hooks, lastResponse, askedBeforeStart, queuedInCodex } = agents
  const choices = createProgramChoices({
    clock: systemClock,
    terminals,
    links,
    transcriptOf: (paneId) => statuses.getTranscriptPath(paneId),
    inPage: shell.inPage,
  })
  events.on('claudeHook', ({ paneId, event, source, sessionId }) => {
    // After "/clear" it still has the rights that it had.
    if (event === 'SessionStart' && source !== 'clear') choices.sessionBegan(paneId, sessionId)
  })
  const opencodeChoices = createOpencodeChoices({ clock: systemClock, terminals })
  events.on('status', ({ paneId, status }) => status === 'working' && opencodeChoices.turnBegan(paneId))
  events.on('answered', (paneId) => prompts.noteAnswered(paneId))
  // That a question was answered may be told after the program's last output.
  events.on('status', ({ paneId }) => starts.noteOutput(paneId))
  const connection = createOpenCodeConnection({
    folder: yeltoDir(),
    keychain: stored.keychain,
    keysSettled: stored.keysSettled,
  })

  const syncHooks = () => {
    const { agentStatusHooks, claudeCmd } = settings.current()
    return syncClaudeHooks(agentStatusHooks, () => claudeVersion(claudeCmd))
  }
  settings.on('saved', (now, before) => now.agentStatusHooks !== before.agentStatusHooks && syncHooks())
  function keepHooks() {
    // The user and other programs write Claude Code's settings too.
    const restore = () => settings.current().agentStatusHooks && syncHooks()
    terminals.on('launching', restore)
    // Where no hook has told of a turn or question, they may be gone. Claude Code soon reminds of the question by another one.
    events.on('status', ({ event }) => event === 'ClaudeScreen' && restore())
    events.on('askedUnheard', restore)
    return syncHooks()
  }
  // The programs of saved panes may have outlived the last run.
  stored.on('workspacesLoaded', ({ workspaces }) => {
    for (const pane of workspaces.flatMap(({ panes }) => panes)) {
      runtime.attach(pane.id, pane)
      terminals.output.noteSavedKind(pane.id, pane.agent)
      // A slow start adopts the pane long before its program is known.
      if (terminals.has(pane.id)) outlived.catchUp(pane.id)
    }
  })

  // Programs elsewhere need the server, too, whose installation has ended with the pane.
  terminals.on('exited', () => void removeHalfServers())
  // What its programs were started with may hold credentials.
  terminals.on('removed', (paneId) => {
    const files = [paneSettingsFile(paneId), paneServersFile(paneId), longCommandFile(paneId), firstProcessNote(paneId)]
    for (const file of files) if (file) rmSync(file, { force: true })
  })

  async function fitToClaude({ options, extras }: Launch) {
    if (options.agent !== 'claude') return undefined
    extras.addedFolders = choices.foldersOf(options.paneId)
    const program = claudeIn(extras.claudeCommand ?? settings.current().claudeCmd)
    if (!program) return undefined
    extras.unknownOptions = await optionsUnknownTo(program)
    const rights = choices.mayHaveAllAgain(options) ? await withAllRightsOffered(program) : []
    if (!options.freshSession) extras.claudeResumeOptions = [...(await withPresentInstructions(program)), ...rights]
    return undefined
  }

  async function prepareNode({ options }: Launch) {
    // That may take over a second while something is installed, and a shell has no servers.
    const servers = options.agent === 'shell' ? undefined : removeHalfServers()
    await Promise.all([platform.followNvm?.(), servers])
    return undefined
  }

  const stages = {
    node: { name: 'node', run: prepareNode },
    installed: { name: 'installed', run: (launch) => refuseMissing(launch, settings.current()) },
    opencodeVersion: { name: 'opencodeVersion', run: ({ options }) => awaitOpencodeVersion(options) },
    codexStart: { name: 'codexStart', run: (launch) => awaitCodex(launch, settings.current(), terminals) },
    instructions: { name: 'instructions', run: fitToClaude },
    untrusted: { name: 'untrusted', run: keepFromProject },
    attach: { name: 'attach', run: ({ options }) => void runtime.attach(options.paneId, options) },
  } satisfies Record<string, LaunchStage>

  const listModels = createModelsList(network.envForProvider)

  /**
   * The program that the user runs in the pane, also in the shell that its agent has left. See `programInShell`. Some companies
   * forbid the list of processes on Windows for good: there a prompt in the last row has to do, or each end would be questioned.
   */
  async function userProgram(paneId: string): Promise<string | undefined> {
    const program = await programInShell(paneId, paneHarness(paneId))
    if (program !== undefined || !platform.isWindows) return program
    const last = filled(terminals.mirror.rows(paneId) ?? []).at(-1) ?? ''
    return platform.shellPromptPatterns().some((prompt) => prompt.test(last)) ? '' : undefined
  }

  /** What waits for the end of the pane's turn in its program. OpenCode keeps it in the session. */
  async function queuedPrompts(paneId: string): Promise<string[]> {
    if ((statuses.agentStatusOf(paneId) ?? 'idle') === 'idle') return []
    const harness = paneHarness(paneId)
    // Forgotten when the program ends.
    const written = prompts.writtenTo(paneId)
    if (harness === 'codex') return asWritten(queuedInCodex(paneId), written)
    const transcript = statuses.getTranscriptPath(paneId)
    return transcript && harness === 'claude' ? asWritten(await readQueuedClaudePrompts(transcript), written) : []
  }

  /** All that the user has sent or put aside, and that would go with the pane's program. */
  async function queuedIn(paneId: string): Promise<string[]> {
    const aside = prompts.promptAside(paneId)
    return [...(await queuedPrompts(paneId)), ...(aside ? [aside] : [])]
  }

  const subsystem = {
    requests: {
      'agent:statuses': () => statuses.getAgentStatuses(),
      'attention:list': () => attention.attentionList(),
      'attention:ack': (id) => attention.attentionAck(id ? [id] : undefined),
      'attention:clear': () => attention.attentionClear(),

      'pane:lastResponse': lastResponse,
      async 'pane:awaitReady'(paneId) {
        if (!paneId) return false
        for (let poll = 0; poll < PROCESS_POLLS && !terminals.has(paneId); poll++) await pause(PROCESS_POLL_MS)
        return terminals.has(paneId) && prompts.waitForReady(paneId)
      },
      'pane:startStage': (paneId, known, yields) => starts.next(paneId, known, yields),
      // Whoever ends the program has asked for its line before.
      async 'pane:draft'(paneId) {
        if (terminals.isEnding(paneId)) return { text: '', shown: '' }
        // The program may end before its last output is read, and what is known of it ends with it.
        const queued = queuedIn(paneId)
        const known = prompts.draftFor(paneId)
        await new Promise<void>((resolve) => terminals.mirror.afterParsed(paneId, resolve))
        return { ...(terminals.has(paneId) ? prompts.draftFor(paneId) : known), queued: await queued }
      },
      'pane:ctrlEnter': (paneId) => terminals.typeForUser(paneId, prompts.ctrlEnter(paneId)),
      'pane:showsUnbegunSession': (paneId) => agents.showsUnbegunSession(paneId),
      'pane:command': (paneId, text) => prompts.submitCommand(paneId, text),
      'pty:program': (paneId) => (paneId ? userProgram(paneId) : ''),
      'pty:folder': (paneId) => (paneId ? folderInPane(paneId) : ''),
      'pty:inputEmpty'(paneId) {
        const rows = terminals.mirror.rows(paneId)
        return rows ? claudeInputEmpty(rows, terminals.mirror.undimmed(paneId)) : null
      },

      'models:list': listModels,
      'opencode:connection': () => connection.openCodeConnectionView(),
    },
    stages,
    start: [
      // Claude Code may be found only in the environment of the user's shell.
      {
        name: 'hooks',
        after: ['environment', 'settings'],
        run: () => (configuration.smoke ? undefined : keepHooks()),
      },
    ],
  } satisfies Subsystem

  return {
    ...subsystem,
    on: events.on,
    prompts,
    userProgram,
    /**
     * What would get a command that is typed into a terminal, in place of its shell: the project's server, or an agent. ''
     * also where that can't be told.
     */
    programInTerminal: async (paneId: string) =>
      (isShellPane(paneId) && (await programInShell(paneId).catch(() => ''))) || '',
    /** The agent that has reported from the pane is there no more: the pane's shell has the input. */
    agentLeft: async (paneId: string): Promise<boolean> =>
      isShellPane(paneId) ? (await programInShell(paneId)) === '' : prompts.agentEnded(paneId),
    hooks,
    attention,
    askedBeforeStart,
    openCodeConnection: connection,
    listModels,
    /** The pane's turn was under way when the application ended, and its program has outlived that. */
    leftAtWork: outlived.leftAtWork,
    statusOf: (paneId: string) => statuses.agentStatusOf(paneId),
    /** The pane's screen shows its program at work, whatever that has reported. */
    showsWork: (paneId: string) =>
      screenOf(paneHarness(paneId))?.status(terminals.mirror.rows(paneId) ?? []) === 'working',
    isCompacting: (paneId: string) => statuses.isCompacting(paneId),
    /** The panes whose agents the end would cut off. One that only asks something at its start has nothing to lose. */
    atWork: (goesOn: (paneId: string) => boolean): string[] =>
      statuses.atWork(goesOn).filter((paneId) => {
        // Of a program of an earlier run it is not known what came before its question.
        const hasBegun = statuses.hasBegun(paneId) || !terminals.output.launchOf(paneId)
        return hasBegun || !isOpenQuestion(statuses.agentStatusEventOf(paneId))
      }),
    /** By its status the pane asks the human something. After a failed turn it waits for him too, but takes prompts. */
    awaitsAnswer: (paneId: string) => isOpenQuestion(statuses.agentStatusEventOf(paneId)),
    /** The last news of the pane's status. */
    statusEventOf: (paneId: string) => statuses.agentStatusEventOf(paneId),
    /** The program reports nothing: its state is read from its output, and a new one has no conversation to go on with. */
    isGuessed: isUnknownProgram,
    /** An agent program which we know runs in the pane, and not only a shell or some command of the user's own. */
    isForAgent: (paneId: string) => ![undefined, 'generic'].includes(paneHarness(paneId)),
    queuedIn,
    /** What the user has written to the programs of all panes and they have not taken up, when the application quits. */
    async leftTexts(): Promise<[paneId: string, text: string][]> {
      const paneIds = new Set([...terminals.mirror.all().filter(terminals.has), ...statuses.atWork(() => true)])
      // Read at once: the programs are about to end.
      const begun = [...paneIds].map((id) => [id, prompts.begunText(id)] as const)
      const texts = begun.map(async ([id, text]): Promise<[string, string]> => {
        return [id, behindQueued(await queuedIn(id), text)]
      })
      return (await Promise.all(texts)).filter(([, text]) => text)
    },
    /** The session in which the pane's program works, where that is known. */
    sessionOf: (paneId: string) => links.paneSession(paneId)?.sessionId || undefined,
    /** What the pane was last asked, and what it answered; empty when its program keeps no record that we read. */
    async lastExchange(paneId: string, { agentSessionId, cwd = '' }: SavedSession = {}) {
      // The pane may have gone over to another program, and still knows the transcript of the last one.
      const isClaude = (paneHarness(paneId) ?? 'claude') === 'claude'
      if (!isClaude) return { ask: '', answer: statuses.wholeResponse(paneId) }
      const named = statuses.getTranscriptPath(paneId)
      // After a start of the application the pane's program has yet to name it.
      const transcript = named ?? (agentSessionId && (await locateClaudeSession(agentSessionId, { cwd })).path)
      return transcript ? lastExchangeFromTranscript(transcript) : { ask: '', answer: statuses.wholeResponse(paneId) }
    },
    /** The pane's turn lost the network and will be continued. */
    willContinue: (paneId: string) => autoContinue.waiting(paneId),
  }
}

export type Harness = ReturnType<typeof createHarness>
