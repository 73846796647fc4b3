import {
  countUpTo,
  fields,
  flag,
  objectOnly,
  oneOf,
  paneId,
  text,
  textOnly,
  textOrEmpty,
  texts,
  wholeNumber,
} from '#shared/base'
import { START_STAGES, type StartStage } from '#shared/programs/harness'
import type {
  Delivered,
  PaneDraft,
  PaneNotes,
  ProgramEnd,
  PtyActivityEvent,
  PtyDataEvent,
  PtyExitEvent,
  PtySnapshot,
  SpawnOptions,
} from '#shared/programs/terminals'
import type { ControlInvoke } from '#shared/window/shell'
import { list, optional, passedOn, record } from '../arguments.ts'
import { event, message, request } from '../members.ts'

/** More than any screen shows. Without a bound one call can make the main process build fifty million cells. */
const cols = countUpTo(2000)
const rows = countUpTo(1000)

const options = fields<Omit<SpawnOptions, 'resume' | 'freshSession'>>({
  // Checked by the launch, which needs an invalid id too: to tell that pane why nothing starts.
  paneId: textOrEmpty,
  workspaceId: textOrEmpty,
  cwd: textOrEmpty,
  agent: (value) => textOnly(value) ?? 'shell',
  customCommand: textOnly,
  engineId: textOnly,
  model: textOnly,
  effort: textOnly,
  permissionMode: textOnly,
  accountId: textOnly,
  agentSessionId: textOnly,
  byUser: flag,
  conversationId: textOnly,
  cols,
  rows,
})

export const terminals = {
  ptySpawn: message('pty:spawn', list({ options })),
  ptySpawnBackground: message('pty:spawnBackground', list({ options })),
  /** With `binary` each character stands for one byte; a text reaches the program as UTF-8. */
  ptyInput: message('pty:input', record({ paneId }, { data: textOrEmpty }, { binary: optional(flag) })),
  /** Ctrl+Enter in an agent's pane, in order with the other keys: an Enter, unless the user has the program send by it. */
  paneCtrlEnter: message('pane:ctrlEnter', list({ paneId })),
  ptyResize: message('pty:resize', record({ paneId }, { cols }, { rows })),
  ptyKill: message('pty:kill', record({ paneId })),
  ptyHas: request('pty:has', list({ paneId })).answers<boolean>(),
  /** How the pane's program ended by itself; null when another was started since, or the pane waits for its first. */
  ptyEnd: request('pty:end', list({ paneId })).answers<ProgramEnd | null>(),
  /** Null when the pane has no screen, or no input box of Claude Code on it. */
  ptyInputEmpty: request('pty:inputEmpty', list({ paneId })).answers<boolean | null>(),
  /** What the user runs in the pane besides its agent; empty while the shell waits, undefined when that can't be told. */
  ptyProgram: request('pty:program', list({ paneId })).answers<string | undefined>(),
  /** Where the pane's program works now, such as its shell after `cd`; empty where that can't be told. */
  ptyFolder: request('pty:folder', list({ paneId })).answers<string>(),
  /**
   * What would end with the pane besides its agent and the commands of its turn: the user's program, or what runs in the
   * background. Empty when nothing does, undefined when that can't be told.
   */
  ptyJob: request('pty:job', list({ paneId })).answers<string | undefined>(),
  ptyBuffer: request('pty:buffer', list({ paneId })).answers<string>(),
  ptySnapshot: request('pty:snapshot', list({ paneId })).answers<PtySnapshot | null>(),
  ptyWatch: message('pty:watch', list({ paneId })),
  ptyUnwatch: message('pty:unwatch', list({ paneId })),
  ptyAck: message('pty:ack', record({ paneId }, { seq: wholeNumber })),
  onPtyData: event('pty:data').carries<PtyDataEvent>(),
  onPtyExit: event('pty:exit', { skipsAuxiliary: true }).carries<PtyExitEvent>(),
  onPtyActivity: event('pty:activity', { watch: 'pty:activity:watch' }).carries<PtyActivityEvent>(),

  /** Whether the pane's next program begins a new conversation. */
  markPaneFresh: message('pane:fresh', list({ paneId }, { fresh: flag })),
  reportShownPanes: message('pane:shown', list({ paneIds: texts })),
  /** Carries the pane's id. */
  onPaneSleep: event('pane:sleep').carries<string>(),
  /** Starts the program of a pane anew that the asking window does not show; false when that fails. */
  paneRelaunch: request('pane:relaunch', list({ paneId })).answers<boolean>(),
  /** The pane has other options now; whoever shows it starts its program anew. */
  onPaneRestart: event('pane:restart').carries<string>(),
  /**
   * Gives the pane's program a prompt. `waits`: the user may take his time to answer a question of the program, or to send what
   * he has begun to type; without it the answer says at once that this stands in the way. `forAgent`: no shell may run the text.
   */
  paneSubmit: request(
    'pane:submit',
    list({ paneId }, { text: textOrEmpty }, { waits: optional(flag) }, { forAgent: optional(flag) }),
  ).answers<Delivered>(),
  /** What becomes of a prompt that another page has given the pane and that still waits; null when none does. */
  paneSubmitted: request('pane:submitted', list({ paneId }, { text: textOrEmpty })).answers<Delivered | null>(),
  /** Runs a command of the agent program in a pane at rest; false when the pane was busy or held a draft. */
  paneCommand: request('pane:command', list({ paneId }, { text })).answers<boolean>(),
  /** The pane's program has left the conversation of the pane for a new one, in which nothing has been said yet. */
  paneShowsUnbegunSession: request('pane:showsUnbegunSession', list({ paneId })).answers<boolean>(),
  paneAwaitReady: request('pane:awaitReady', list({ paneId })).answers<boolean>(),
  /**
   * Who gets what the user types into a pane whose program starts. Answers once the stage is another than the known one.
   * `yields`: he has sent nothing, and what he has begun comes behind a prompt by which the application has the program go on.
   */
  paneStartStage: request(
    'pane:startStage',
    list({ paneId }, { known: optional(oneOf(START_STAGES, undefined)) }, { yields: optional(flag) }),
  ).answers<StartStage>(),
  /** What the user has typed into the pane's agent program and not sent. */
  paneDraft: request('pane:draft', list({ paneId })).answers<PaneDraft>(),
  /** What the application has told in the pane, and the user can't read there: its program has the whole screen. */
  paneNotes: request('pane:notes', list({ paneId })).answers<readonly string[]>(),
  paneNotesRead: message('pane:notesRead', list({ paneId })),
  onPaneNotes: event('pane:notesChanged', { skipsAuxiliary: true }).carries<PaneNotes>(),
  paneIsAsleep: request('pane:isAsleep', list({ paneId })).answers<boolean>(),
  lastResponse: request('pane:lastResponse', list({ paneId })).answers<string>(),

  scrollbackLoad: request('scrollback:load', list({ paneId })).answers<string>(),
  scrollbackDelete: message('scrollback:delete', list({ paneId })),

  termDebug: message('term:debug', list({ entry: objectOnly })),

  onControlInvoke: event('control:invoke', { kept: true }).carries<ControlInvoke>(),
  controlRespond: message(
    'control:response',
    record({ id: text }, { result: passedOn<unknown>() }, { error: optional(textOnly) }),
  ),
}
