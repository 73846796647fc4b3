import { create } from 'zustand'
import { record } from '#pages/kit/system'
import { tellWhy } from '#pages/kit/ui'
import { currentTerminalPane, terminalPaneAlive } from '#pages/model/actions'
import { typeIntoPane } from '#pages/programs/terminal'
import type { SpeechPurpose } from '#shared/voice'
import { takeCommand } from '../commands.ts'
import { voiceContext } from '../context.ts'
import { type Dictation, type DictationFailure, startDictation } from '../dictation.ts'
import { prepareVoice } from '../speech/say.ts'

/** The last word is still being said when the key is let go. */
const TAIL_MS = 900
/** After a text, the next one of the same breath comes soon. */
const NEXT_MS = 250
/** Whatever comes. */
const LONGEST_TAIL_MS = 2500
/** Who is silent for this long after an utterance of a command has said it all. */
const BREATH_MS = 1000
/** No command takes so long to say: it is the room that never falls silent. */
const LONGEST_COMMAND_MS = 300_000
const ERROR_MS = 5000
/** A user who held the key for this long, the wait for the last word included, meant to say something. */
const MEANT_MS = 2000

/**
 * - `starting`: the microphone is on, the recogniser still opens.
 * - `flushing`: the key was let go, and the rest of the text is awaited.
 */
type Phase = 'idle' | 'starting' | 'listening' | 'flushing' | 'error'

/** Where the text goes. */
export interface SpeechTarget {
  title: string
  purpose: SpeechPurpose
  /** Answers why it could not. After a failure the end of the text may be missing. */
  deliver(text: string, failure?: DictationFailure): string | undefined
}

interface PushToTalk {
  phase: Phase
  target?: SpeechTarget
  /** What won't change any more, and what still may. */
  committed: string
  partial: string
  level: number
  error: string
}

const NOTHING_HEARD = 'Речи не слышно. Проверьте микрофон и чувствительность в настройках голоса.'
/** The first opening in each run takes the browser a second or more. */
const NOT_OPEN_YET = 'Микрофон ещё не успел включиться. Скажите ещё раз.'

const QUIET = { phase: 'idle', target: undefined, committed: '', partial: '', level: 0, error: '' } as const

export const usePushToTalk = create<PushToTalk>()(() => QUIET)
const { getState, setState } = usePushToTalk

const joined = (...texts: string[]): string => texts.filter(Boolean).join(' ')

/** The dictation that is shown. An earlier one may still wait for its last words, and delivers them unseen. */
let shown: Dictation | undefined
/** The recogniser hears. */
let live = false
/** The microphone was released, and the last words come. */
let stopping = false
let holding = false
let finishing: ReturnType<typeof setTimeout> | undefined
let longest: ReturnType<typeof setTimeout> | undefined
let errorEnds: ReturnType<typeof setTimeout> | undefined

function clearTimers(): void {
  clearTimeout(finishing)
  clearTimeout(longest)
  clearTimeout(errorEnds)
}

function fail(error: string): void {
  clearTimers()
  holding = false
  setState({ ...QUIET, phase: 'error', error })
  errorEnds = setTimeout(() => setState(QUIET), ERROR_MS)
}

const finish = (): void => shown?.stop()

function finishIn(ms: number): void {
  clearTimeout(finishing)
  finishing = setTimeout(finish, ms)
}

function release(): void {
  holding = false
  const { phase } = getState()
  if (phase !== 'starting' && phase !== 'listening') return
  setState({ phase: 'flushing' })
  finishIn(TAIL_MS)
  longest = setTimeout(finish, LONGEST_TAIL_MS)
}

function begin(target: SpeechTarget): void {
  clearTimers()
  live = false
  stopping = false
  setState({ ...QUIET, phase: 'starting', target })
  let committed = ''
  let partial = ''
  let isOpen = false
  const begunAt = Date.now()
  let releasedAt = begunAt
  const isShown = () => shown === dictation
  const show = () => isShown() && setState({ committed, partial })
  /** Doesn't wait for the recogniser, which noise may keep busy: the text of all that was said still comes. */
  const isSaid = () => (committed && !dictation.isSpeaking(BREATH_MS)) || Date.now() - begunAt >= LONGEST_COMMAND_MS

  const onEnd = (failure?: DictationFailure) => {
    const text = joined(committed, partial)
    if (isShown()) {
      clearTimers()
      shown = undefined
      setState(QUIET)
    }
    const wasMeant = !text && releasedAt - begunAt > MEANT_MS
    const nothing = wasMeant ? (isOpen ? NOTHING_HEARD : NOT_OPEN_YET) : undefined
    const problem = (text && target.deliver(text, failure)) || failure?.message || nothing
    if (problem && !pttBusy()) fail(problem)
  }

  const dictation = startDictation(
    { purpose: target.purpose, ...voiceContext() },
    {
      onLive() {
        if (!isShown()) return
        live = true
        if (getState().phase === 'starting') setState({ phase: 'listening' })
      },
      onLevel(level) {
        isOpen = true
        if (!isShown()) return
        setState({ level })
        // A command ends by itself.
        if (target.purpose === 'command' && getState().phase !== 'flushing' && isSaid()) finish()
      },
      onPartial(text) {
        partial = text
        show()
      },
      onFinal(text) {
        committed = joined(committed, text)
        partial = ''
        show()
        if (isShown() && !stopping && getState().phase === 'flushing') finishIn(NEXT_MS)
      },
      onReleased() {
        releasedAt = Date.now()
        if (!isShown()) return
        clearTimers()
        stopping = true
        setState({ phase: 'flushing' })
      },
      onEnd,
    },
  )
  shown = dictation
}

type Injected = 'voice_ptt_injected' | 'voice_dictation_injected'

/** What was said can't go where it should, and stands nowhere else. */
function keepSpoken(text: string, why: string, reason = ''): void {
  yelto
    .clipboardWrite(text)
    .then(
      () => pttBusy() || fail(joined(`${why} — текст в буфере обмена.`, reason)),
      tellWhy(`${why}, и скопировать сказанное не удалось:\n\n${text}\n\nПричина`),
    )
}

/** Speech for the pane that the user works in; false when there is none. */
function beginForPane(injected: Injected): boolean {
  const pane = currentTerminalPane()
  if (!pane) {
    fail('Нет активного терминала — откройте панель, куда вставлять текст.')
    return false
  }
  const { id, title } = pane
  begin({
    title,
    purpose: 'dictation',
    deliver(text) {
      if (!terminalPaneAlive(id)) {
        keepSpoken(text, 'Панель закрыта')
        return undefined
      }
      typeIntoPane(id, `${text} `, true)
      record(injected, { len: text.length })
    },
  })
  return true
}

export function pttPress(): void {
  const { phase } = getState()
  if (phase === 'starting' || phase === 'listening') return
  holding = true
  if (phase === 'flushing' && !stopping) {
    clearTimers()
    setState({ phase: live ? 'listening' : 'starting' })
  } else if (beginForPane('voice_ptt_injected')) record('voice_ptt_started')
}

/** False when nothing was held. */
export function pttRelease(): boolean {
  const held = holding
  if (held) release()
  return held
}

export function pttToggle(): void {
  const { phase } = getState()
  if (phase === 'flushing') finish()
  else if (phase === 'starting' || phase === 'listening') release()
  else pttPress()
}

export function pttCancel(): void {
  clearTimers()
  holding = false
  shown?.cancel()
  shown = undefined
  setState(QUIET)
}

export const isBusy = ({ phase }: Pick<PushToTalk, 'phase'>): boolean => phase !== 'idle' && phase !== 'error'

export const pttBusy = (): boolean => isBusy(getState())

/** The way of the button in the window's head. */
export function dictate(): void {
  if (beginForPane('voice_dictation_injected')) record('voice_dictation_started')
}

/** A task for the own agent, which starts on it at once. */
export function speakCommand(): void {
  prepareVoice()
  const { workspaceId } = voiceContext()
  begin({
    title: 'YeltoAgent',
    purpose: 'command',
    deliver(text, failure) {
      if (!failure) return takeCommand(text, workspaceId)
      // Without its end, "delete the branch, but only here" is another command.
      keepSpoken(text, 'Команда не отправлена', failure.message)
      return undefined
    },
  })
  record('voice_command_started', { from: 'header' })
}
