import { type KeyboardEvent, type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { tokensCounted } from '#pages/kit/format'
import { afterWriting, isWriting, TAKES_LETTERS, YIELDS_KEYBOARD } from '#pages/kit/keyboard'
import { AIMED_CLICKS_ONLY, fieldFoot, IconButton, tip } from '#pages/kit/ui'
import type { Attachments } from '#pages/model/chats'
import type { ChatEngineId, EngineOptions } from '#shared/programs/chats'
import { FileChip } from '../file-chip.tsx'
import { AttachButton } from './attach-button.tsx'
import { CommandList, CommandPanels } from './command-panels.tsx'
import { mentionQuery, useMentions } from './mentions.tsx'
import { OptionChips } from './option-chips.tsx'
import { useCommands } from './use-commands.ts'
import { useDictation } from './use-dictation.tsx'
import { useIncomingFiles } from './use-incoming-files.ts'
import './composer.css'

const NOTICE_MS = 4000
/** The pictures that an agent is shown as such. */
const PICTURE = /\.(?:png|jpe?g|gif|webp|bmp)$/i

export interface ComposerProps {
  /** The owner keeps the text and the attachments, and takes away what was sent. */
  value: string
  /** The text at this moment, also once this view has gone. */
  textNow(): string
  onChange(text: string): void
  onSend(text: string, attachments: string[]): void
  onStop(): void
  busy: boolean
  allowWhileBusy?: boolean
  /** A card of the conversation waits for the user's answer. */
  asks?: boolean
  disabled?: boolean
  /** The chat belongs to a task that may change nothing. */
  readOnly?: boolean
  /** What is said is the next turn of a task. Of the options the user chooses only the rights. */
  ofTask?: boolean
  placeholder?: string
  /** The project's folder, in which "@" finds files. */
  root?: string
  engine?: ChatEngineId
  onEngineChange?(engine: ChatEngineId): void
  options?: EngineOptions
  modeBeforePlan?: string
  /** Without this callback there are no chips for the options. */
  onOptions?(change: EngineOptions): void
  tokens?: number
  error?: string
  /** What the user should know of the chat; one line each. */
  notes?: readonly string[]
  /** The field of a screen of its own, not one beside panes. */
  autoFocus?: boolean
  compact?: boolean
  /** Names the place for the statistics of dictation. */
  voiceFrom?: string
  /** Takes dictated text in place of `onSend`. */
  onVoiceSend?: ComposerProps['onSend']
  onVoiceError?(message: string, code?: string): void
  /** Without attachments the paths of dropped and pasted files are typed into the text. */
  attachments?: Attachments
  /** Hears the keys that the list of files leaves, and may keep Enter from sending by preventing its default. */
  onInputKeyDown?(event: KeyboardEvent<HTMLTextAreaElement>): void
  textareaRef?: RefObject<HTMLTextAreaElement | null>
}

const STILL_BUSY = 'Агент ещё отвечает. Текст останется здесь: отправьте его после ответа или остановите ход.'
const ASKS = 'Агент ждёт вашего ответа: дайте его в карточке выше. Текст останется здесь.'

function useNotice(): [text: string | undefined, show: (text: string) => void] {
  const [notice, setNotice] = useState<{ text: string }>()
  useEffect(() => {
    if (!notice) return
    const timer = setTimeout(setNotice, NOTICE_MS, undefined)
    return () => clearTimeout(timer)
  }, [notice])
  return [notice?.text, (text) => setNotice({ text })]
}

/** The text input of every chat. What a send means is its owner's business. */
export function Composer(props: ComposerProps) {
  const { value, onChange, attachments, busy, disabled, readOnly, ofTask, root, error, compact, onOptions } = props
  const { allowWhileBusy, engine = 'claude', tokens = 0, voiceFrom = 'chat' } = props
  const takesCommands = !!onOptions && !ofTask
  const ownInput = useRef<HTMLTextAreaElement>(null)
  const input = props.textareaRef ?? ownInput
  const [caret, setCaret] = useState(value.length)
  const wantedCaret = useRef<number>(undefined)
  const [notice, showNotice] = useNotice()
  /** The user has sent a message whose files are still coming. */
  const [isHeld, setHeld] = useState(false)

  function fill(text: string, place = text.length) {
    wantedCaret.current = text === input.current?.value ? undefined : place
    setCaret(place)
    onChange(text)
  }

  /** Changes the text for the user, who goes on typing at `place`. */
  function write(text: string, place?: number) {
    fill(text, place)
    input.current?.focus()
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: the caret can be placed only once the new text is there
  useLayoutEffect(() => {
    const place = wantedCaret.current
    wantedCaret.current = undefined
    if (place !== undefined) input.current?.setSelectionRange(place, place)
  }, [value, input])

  // Takes the focus also after a time of being disabled, which takes it away.
  useLayoutEffect(() => {
    const field = input.current
    if (!field || !props.autoFocus || disabled) return
    const enter = () => {
      field.focus()
      field.setSelectionRange(field.value.length, field.value.length)
    }
    if (!isWriting()) return enter()
    // The chat has opened by itself, and the rest of what the user writes is for the one before.
    return afterWriting(() => document.activeElement === document.body && enter())
  }, [props.autoFocus, disabled, input])

  // The message would say nothing without the picture that it is about.
  const files = useIncomingFiles({ input, attachments, disabled, fill, onLost: () => setHeld(false) })
  const commands = useCommands({ inChat: takesCommands, text: value, root, engine, readOnly }, showNotice)
  const query = mentionQuery(value, caret)
  const mentions = useMentions(attachments && root, query, (path) => {
    const at = value.lastIndexOf('@', caret - 1)
    attachments?.attach([path])
    write(value.slice(0, at) + value.slice(caret), at)
  })
  const dictation = useDictation({
    value,
    textNow: props.textNow,
    root,
    from: voiceFrom,
    disabled,
    write,
    fill,
    send: (text) => handOver(text, props.onVoiceSend),
    onError(message, code) {
      showNotice(message)
      props.onVoiceError?.(message, code)
    },
  })
  const canSend = !disabled && !dictation.active && !dictation.processing && (!busy || allowWhileBusy)
  const ready = canSend && (value.trim() !== '' || !!attachments?.paths.length)

  function send() {
    if (busy && !allowWhileBusy && value.trim()) return showNotice(props.asks ? ASKS : STILL_BUSY)
    if (canSend && files.areComing) return setHeld(true)
    if (!ready) return
    if (commands.run()) return
    handOver(value.trim(), dictation.reviewing ? props.onVoiceSend : undefined)
    dictation.drop()
  }

  const handOver = (text: string, take = props.onSend) => take(text, [...(attachments?.paths ?? [])])

  useEffect(() => {
    if (!isHeld || files.areComing) return
    setHeld(false)
    send()
  })

  function onKeyDown(event: KeyboardEvent<HTMLTextAreaElement>) {
    if (mentions.takeKey(event) || dictation.takeKey(event)) {
      event.preventDefault()
      event.stopPropagation()
      return
    }
    props.onInputKeyDown?.(event)
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing || event.isDefaultPrevented()) return
    event.preventDefault()
    send()
  }

  // By their keys the one never becomes the other while it is pressed.
  const stopButton = (
    <IconButton
      key="stop"
      icon="stop"
      label="Остановить ход"
      aria-label="Остановить"
      onClick={() => {
        props.onStop()
        // The button goes away with the turn.
        input.current?.focus()
      }}
      {...AIMED_CLICKS_ONLY}
    />
  )
  const sendButton = (
    <IconButton
      key="send"
      icon="send"
      label="Отправить (Enter)"
      aria-label="Отправить"
      disabled={!ready && canSend ? 'Сначала напишите сообщение' : !ready}
      onClick={() => {
        input.current?.focus()
        send()
      }}
      {...AIMED_CLICKS_ONLY}
    />
  )

  return (
    <div className="composer" data-busy={busy || undefined} data-disabled={disabled || undefined} {...files.dropZone}>
      <div className="composer-box" data-compact={compact || undefined}>
        {dictation.above}
        <CommandList inChat={takesCommands} text={value} onText={write} />
        <CommandPanels commands={commands} onText={write} onNotice={showNotice} />
        {!!attachments?.paths.length && (
          <div className="chat-files">
            {attachments.paths.map((path) => (
              <FileChip key={path} path={path} image={PICTURE.test(path)} onRemove={() => attachments.detach([path])} />
            ))}
          </div>
        )}
        {mentions.list}
        <textarea
          ref={input}
          {...TAKES_LETTERS}
          rows={1}
          aria-label="Сообщение"
          spellCheck={false}
          disabled={disabled}
          placeholder={
            dictation.placeholder ?? props.placeholder ?? (disabled ? 'Чат недоступен' : 'Спросите что-нибудь…')
          }
          value={value}
          onChange={({ target }) => {
            setCaret(target.selectionStart)
            dictation.typed(target.value)
            onChange(target.value)
          }}
          onSelect={({ currentTarget }) => setCaret(currentTarget.selectionStart)}
          onKeyDown={onKeyDown}
          onPaste={files.onPaste}
        />
        <footer {...fieldFoot(input)} {...(props.autoFocus && YIELDS_KEYBOARD)}>
          {attachments && <AttachButton disabled={disabled} onPick={attachments.attach} />}
          {onOptions && !compact && (
            <OptionChips
              engine={engine}
              onEngineChange={props.onEngineChange}
              options={props.options}
              modeBeforePlan={props.modeBeforePlan}
              onOptions={onOptions}
              busy={busy}
              disabled={disabled}
              readOnly={readOnly}
              ofTask={ofTask}
            />
          )}
          <div className="composer-end">
            {tokens > 0 && <small {...tip('Токенов за беседу (вход + выход)')}>{tokensCounted(tokens)}</small>}
            {/* Where both are there, none of them, nor the microphone, moves when a turn begins or ends. */}
            {allowWhileBusy && busy && !dictation.active && stopButton}
            {dictation.button}
            {!dictation.active && (busy && !allowWhileBusy ? stopButton : sendButton)}
          </div>
        </footer>
      </div>
      {props.notes && (
        <p className="composer-line" role="status">
          {props.notes.join('\n')}
        </p>
      )}
      {(error || notice) && (
        <p className="composer-line" role={error ? 'alert' : 'status'}>
          {error || notice}
        </p>
      )}
    </div>
  )
}
