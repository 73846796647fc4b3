import { type ClipboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { TAKES_LETTERS } from '#pages/kit/keyboard'
import { IconButton, replaceText, TextArea, useRunner } from '#pages/kit/ui'
import { setTyped, typedIn, useTypedText } from '#pages/model/chats'
import { rt } from '#pages/model/community'
import type { CommunityChat, CommunityMessage, MessageCard } from '#shared/online/community'
import { useIsOnline } from '../connection.tsx'
import { draftOf, isUnsure, sendOnce, withoutSent } from './drafts.ts'
import { ShareMenu } from './share-menu.tsx'
import './composer.css'

const LONGEST_TEXT = 4_000
const LARGEST_FILE = 10 * 1024 * 1024
const LONGEST_EXCERPT = 80
const TYPING_EVERY_MS = 3_000
const FIRST_ALONE = 'Отправлен только первый файл: остальные вставьте по одному'

interface ComposerProps {
  chat: CommunityChat
  /** The message that is answered. */
  reply?: CommunityMessage
  /** The user's own message that is changed; it goes before an answer. */
  edit?: CommunityMessage
  /** Something was sent or changed, or the user gave it up. */
  onDone(): void
}

/**
 * The text that is typed: the chat's draft, or a message that is being changed, behind which the draft waits. Both are
 * there again when the user comes back.
 */
function useText(chat: string, edit: CommunityMessage | undefined) {
  const draft = draftOf(chat)
  const place = edit ? `${draft}:${edit.seq}` : draft
  const [text, setText] = useTypedText(place)

  // A change begins with the message's own text, unless it was begun before.
  useLayoutEffect(() => {
    if (!edit) return
    if (!typedIn(place)) setTyped(place, edit.text)
    return () => {
      if (typedIn(place) === edit.text) setTyped(place, '')
    }
  }, [place, edit])

  return {
    text,
    setText,
    /** Only what was sent goes. False: the user has gone on with the change, or given it up. */
    clearSent(sent: string): boolean {
      const now = typedIn(place)
      if (edit && !now.startsWith(sent)) return false
      setText(edit ? '' : withoutSent(now, sent))
      // What was typed on behind a change is for the next message.
      if (edit) setTyped(draft, typedIn(draft) + withoutSent(now, sent))
      return true
    },
  }
}

function useTypingNotice(chat: string) {
  const told = useRef(0)
  return () => {
    if (Date.now() - told.current <= TYPING_EVERY_MS) return
    told.current = Date.now()
    // A lost "is typing" does no harm.
    rt({ t: 'typing', chat }).catch(() => {})
  }
}

async function upload(file: File): Promise<string> {
  if (file.size > LARGEST_FILE) throw new Error('Файл больше 10 МБ')
  const data = new Uint8Array(await file.arrayBuffer())
  const stored = await yelto.rtUpload({ name: file.name, mime: file.type || 'application/octet-stream', data })
  if (!stored) throw new Error('Обновите приложение, чтобы общаться и играть')
  return stored.id
}

function Banner({ message, editing, onCancel }: { message: CommunityMessage; editing: boolean; onCancel(): void }) {
  const excerpt = message.text.slice(0, LONGEST_EXCERPT)
  return (
    <div className="talk-banner">
      <span className="ui-item-text">
        <b>{editing ? 'Правка сообщения' : 'Ответ'}</b>
        <small>{editing ? excerpt : excerpt || 'карточка'}</small>
      </span>
      <IconButton icon="close" label="Отменить" onClick={onCancel} />
    </div>
  )
}

export function Composer({ chat, reply, edit, onDone }: ComposerProps) {
  const { id, kind } = chat
  const { text, setText, clearSent } = useText(id, edit)
  const { busy, message: error, run, tell } = useRunner()
  const isOnline = useIsOnline()
  const tellTyping = useTypingNotice(id)
  const field = useRef<HTMLTextAreaElement>(null)
  const picker = useRef<HTMLInputElement>(null)
  const [shareAt, setShareAt] = useState<Element>()
  const target = edit ?? reply
  const targetNow = useRef(target)
  targetNow.current = target

  useEffect(() => {
    if (reply || edit) field.current?.focus()
  }, [reply, edit])

  async function send(extra: { card?: MessageCard; attach?: string[] } = {}) {
    const words = text.trim()
    if (edit) await rt({ t: 'edit', chat: id, seq: edit.seq, text: words })
    else await sendOnce(id, words, { ...(reply && { replyTo: reply.seq }), ...extra })
    // The user may have turned to another message while this one was on its way.
    if (clearSent(text) && targetNow.current === target) onDone()
  }

  const sendText = () => {
    if (text.trim()) void run(() => send())
  }

  /** A message takes one file. */
  function attach(files: FileList | null) {
    const [file, ...others] = [...(files ?? [])]
    if (!file) return
    if (edit) tell('К исправленному сообщению файл не приложить: отправьте его новым')
    else if (busy) tell('Сначала должно уйти предыдущее сообщение')
    else {
      void run(async () => {
        await send({ attach: [await upload(file)] })
        return others.length > 0 && FIRST_ALONE
      })
    }
  }

  function cancel() {
    replaceText(field.current, '')
    setText('')
    onDone()
  }

  function onPaste(event: ClipboardEvent) {
    const { files } = event.clipboardData
    if (files.length === 0) return
    event.preventDefault()
    attach(files)
  }

  return (
    <div className="talk-composer">
      {target && <Banner message={target} editing={!!edit} onCancel={cancel} />}
      {error && (
        <p className="talk-error" role="alert">
          {error}
        </p>
      )}
      {!isOnline && isUnsure(id) && (
        <p className="talk-waiting" role="status">
          Нет связи — сообщение уйдёт, как только она появится, если не закрывать приложение
        </p>
      )}
      <div className="talk-input">
        <IconButton
          icon="attach"
          label="Прикрепить картинку или файл"
          aria-label="Прикрепить"
          disabled={busy || !!edit}
          onClick={() => picker.current?.click()}
        />
        <input
          ref={picker}
          type="file"
          hidden
          onChange={({ currentTarget }) => {
            attach(currentTarget.files)
            // Or the same file could not be chosen again.
            currentTarget.value = ''
          }}
        />
        <IconButton
          icon="layout"
          label="Поделиться, над чем работаю — без кода и путей"
          aria-label="Поделиться работой"
          aria-expanded={!!shareAt}
          disabled={busy || !!edit}
          onClick={({ currentTarget }) => setShareAt(shareAt ? undefined : currentTarget)}
        />
        <TextArea
          ref={field}
          label="Сообщение"
          {...TAKES_LETTERS}
          placeholder={kind === 'public' ? 'Написать всем йелткодерам…' : 'Сообщение…'}
          value={text}
          maxLength={LONGEST_TEXT}
          rows={1}
          onChange={(typed) => {
            setText(typed)
            tellTyping()
          }}
          onEnter={sendText}
          onKeyDown={(event) => {
            if (event.key !== 'Escape' || event.nativeEvent.isComposing) return
            event.stopPropagation()
            cancel()
          }}
          onPaste={onPaste}
        />
        <IconButton
          icon={edit ? 'check' : 'send'}
          label={edit ? 'Сохранить (Enter)' : 'Отправить (Enter)'}
          aria-label={edit ? 'Сохранить' : 'Отправить'}
          className="talk-send"
          disabled={busy || (!text.trim() && 'Сначала напишите сообщение')}
          onClick={sendText}
        />
      </div>
      {shareAt && (
        <ShareMenu
          at={shareAt}
          onClose={() => setShareAt(undefined)}
          onShare={(work) => void run(() => send({ card: { kind: 'work', work } }))}
        />
      )}
    </div>
  )
}
