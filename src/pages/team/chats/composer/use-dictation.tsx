import { type KeyboardEvent, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { IconButton } from '#pages/kit/ui'
import { useSettingsStore } from '#pages/model/settings'
import {
  type Correction,
  useVoiceInput,
  VoiceActivity,
  VoiceCorrection,
  voiceContext,
  voiceCorrection,
} from '#pages/voice'

/** The user has finished a word. */
const SETTLED_MS = 600

interface Dictated {
  text: string
  workspaceId: string | undefined
}

interface DictationOptions {
  value: string
  textNow(): string
  root: string | undefined
  from: string
  disabled: boolean | undefined
  /** For the user, who goes on in the input. */
  write(text: string): void
  /** Leaves the keyboard where it is. */
  fill(text: string): void
  /** Sends what was said at once. */
  send(text: string): void
  onError(message: string, code?: string): void
}

export interface ComposerDictation {
  /** The dictation listens or connects: the keys and buttons of the composer wait. */
  active: boolean
  /** The last words are still to come. */
  processing: boolean
  placeholder: string | undefined
  /** The text was dictated, and the user looks through it. */
  reviewing: boolean
  /** The user has typed, and the input holds this text now. */
  typed(text: string): void
  /** The reviewed text has been sent. */
  drop(): void
  /** Answers whether the key was its own. */
  takeKey(event: KeyboardEvent): boolean
  /** What stands above the input, and the button below it. */
  above: ReactNode
  button: ReactNode
}

const joined = (before: string, said: string): string =>
  [before, said].filter(Boolean).join(/\s$/.test(before) ? '' : ' ')

/** `text`, which was `before`, without the dictated words. Once the user has changed those, they are his own. */
function withoutSaid(before: string, text: string, words: string): string {
  const at = before.lastIndexOf(words)
  if (!words || at < 0) return text
  const start = before.slice(0, at)
  const rest = before.slice(at + words.length)
  if (text.endsWith(words + rest)) return text.slice(0, text.length - words.length - rest.length) + rest.trimStart()
  if (text.startsWith(start + words)) return start + text.slice(start.length + words.length).trimStart()
  return text
}

/** Dictation into a composer, and the names that the user corrects afterwards. */
export function useDictation(options: DictationOptions): ComposerDictation {
  const { value, textNow, root, from, disabled, write, fill, send, onError } = options
  const { voiceReviewBeforeSend, voiceLearnCorrections } = useSettingsStore(({ settings }) => settings)
  /** What stands in the input before the words that are being said. */
  const prefix = useRef('')
  /** What the input holds by the dictation and the keys. */
  const own = useRef(value)
  /** The words that the dictation has put behind the prefix so far. */
  const said = useRef('')
  const [draft, setDraft] = useState<Dictated>()
  const [correction, setCorrection] = useState<Correction>()
  /** Where the dictation began. */
  const spokenIn = useRef<string>(undefined)
  const isLeft = useRef(false)
  useEffect(
    () => () => {
      isLeft.current = true
    },
    [],
  )

  /**
   * The last words may take seconds. They must replace neither what is typed meanwhile nor what comes there otherwise, such
   * as a message that was refused.
   */
  function follow(text: string) {
    const before = own.current
    if (text.endsWith(before)) prefix.current = text.slice(0, text.length - before.length) + prefix.current
    else if (text.startsWith(before)) prefix.current += text.slice(before.length)
    else prefix.current = withoutSaid(before, text, said.current)
    own.current = text
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: only the text is followed
  useLayoutEffect(() => follow(value), [value])

  function put(text: string) {
    own.current = text
    fill(text)
  }

  const voice = useVoiceInput({
    root,
    from,
    // The user may have left by then, and have typed on when he came back.
    onPartial(text) {
      follow(textNow())
      put(joined(prefix.current, text))
      said.current = text
    },
    onFinal(words) {
      follow(textNow())
      said.current = ''
      const text = joined(prefix.current, words)
      prefix.current = text
      put(text)
      setDraft({ text, workspaceId: voiceContext(root).workspaceId })
    },
    // Not before: "delete the old invoices, but keep those of March" may come as two texts.
    onSaid() {
      // Whoever left may have cut himself short, and a command would mean what he looks at by now.
      const isElsewhere = isLeft.current || voiceContext(root).workspaceId !== spokenIn.current
      const text = textNow().trim()
      if (voiceReviewBeforeSend || isElsewhere || !text) return
      prefix.current = ''
      put('')
      send(text)
    },
    onError: ({ message, code }) => onError(message, code),
  })
  const active = voice.listening || voice.connecting

  // biome-ignore lint/correctness/useExhaustiveDependencies: what was said about another project teaches nothing here
  useEffect(() => setDraft(undefined), [root])
  useEffect(() => {
    setCorrection(undefined)
    if (!draft) return
    if (!value) return setDraft(undefined)
    if (!voiceLearnCorrections) return
    const timer = setTimeout(() => setCorrection(voiceCorrection(draft.text, value)), SETTLED_MS)
    return () => clearTimeout(timer)
  }, [value, draft, voiceLearnCorrections])

  function toggle() {
    if (!active) {
      prefix.current = value
      said.current = ''
      spokenIn.current = voiceContext(root).workspaceId
      setDraft(undefined)
      // Focuses the text field, whose keys also end the dictation.
      write(value)
    }
    voice.toggle()
  }

  function label(): string {
    if (voice.connecting) return 'Подключаюсь…'
    return voice.listening ? 'Остановить запись (Esc)' : 'Сказать голосом'
  }
  function name(): string {
    if (voice.connecting) return 'Отменить подключение микрофона'
    return voice.listening ? 'Остановить запись' : 'Голосовой ввод'
  }

  return {
    active,
    processing: voice.processing,
    placeholder: voice.listening ? 'Слушаю…' : voice.connecting ? 'Подключаю распознавание…' : undefined,
    reviewing: draft !== undefined,
    typed: follow,
    drop: () => setDraft(undefined),
    takeKey({ key, shiftKey, nativeEvent }) {
      if (!active) return false
      if (key === 'Escape') toggle()
      return key === 'Escape' || (key === 'Enter' && !shiftKey && !nativeEvent.isComposing)
    },
    above: (
      <>
        {(active || voice.processing) && <VoiceActivity {...voice} />}
        {correction && (
          <VoiceCorrection {...correction} workspaceId={draft?.workspaceId} onDone={() => setDraft(undefined)} />
        )}
      </>
    ),
    button: (
      <span>
        <IconButton
          icon={active ? 'stop' : 'mic'}
          label={label()}
          aria-label={name()}
          pressed={voice.listening}
          disabled={disabled}
          onClick={toggle}
        />
      </span>
    ),
  }
}
