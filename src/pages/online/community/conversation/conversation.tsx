import { useEffect, useMemo, useState } from 'react'
import { Button, Notice } from '#pages/kit/ui'
import { chatTitle, lookAtChat, rt, useCommunity } from '#pages/model/community'
import { useWorkspaceVisible } from '#pages/model/panes'
import { messageOf } from '#shared/base'
import type { CommunityChat, CommunityMessage } from '#shared/online/community'
import { Composer } from '../composer/composer.tsx'
import { Face } from '../face.tsx'
import { chatFace, KIND_LABEL, membersCounted } from '../texts.ts'
import type { MessageActions } from './bubble.tsx'
import { MessageList } from './message-list.tsx'
import { ReportDialog } from './report-dialog.tsx'
import { TypingLine } from './typing-line.tsx'
import './conversation.css'

const ADMINS = ['owner', 'admin']
const STAYS = ['public', 'dm']

function useSubtitle({ kind, peer, members = 0, about }: CommunityChat): string {
  const isPeerOnline = useCommunity(({ presence }) => !!peer && peer in presence)
  if (kind === 'dm') return isPeerOnline ? 'в сети' : 'не в сети'
  return [KIND_LABEL[kind], membersCounted(members), about].filter(Boolean).join(' · ')
}

function Head({ chat, onLeave }: { chat: CommunityChat; onLeave(): void }) {
  const { kind, peer } = chat
  const face = useCommunity(({ profiles }) => chatFace(chat, profiles))
  const title = useCommunity(({ profiles }) => chatTitle(chat, profiles))
  const status = useCommunity(({ presence }) => (peer ? presence[peer]?.status : undefined))
  return (
    <header className="talk-head">
      <Face emoji={face} status={status} />
      <span className="ui-item-text">
        <b className="talk-name">{title}</b>
        <small>{useSubtitle(chat)}</small>
      </span>
      {!STAYS.includes(kind) && (
        <Button kind="quiet" onClick={onLeave}>
          Выйти
        </Button>
      )}
    </header>
  )
}

/** What the user answers or changes, and where a message is reported, belong to one chat. */
function OpenConversation({ chat }: { chat: CommunityChat }) {
  const { id, kind, role = '' } = chat
  const [reply, setReply] = useState<CommunityMessage>()
  const [edit, setEdit] = useState<CommunityMessage>()
  const [reported, setReported] = useState<CommunityMessage>()
  const [error, setError] = useState('')
  /** Counts what the user has written: the list goes to its end each time. */
  const [written, setWritten] = useState(0)
  const isVisible = useWorkspaceVisible()
  const isReadOnly = kind === 'channel' && !ADMINS.includes(role)

  useEffect(() => (isVisible ? lookAtChat(id) : undefined), [id, isVisible])

  const { ask, actions } = useMemo(() => {
    const ask = (t: string, fields: object) => {
      setError('')
      rt({ t, chat: id, ...fields }).catch((failure) => setError(messageOf(failure)))
    }
    const actions: MessageActions = {
      reply: setReply,
      edit: setEdit,
      remove: ({ seq }) => ask('delete', { seq }),
      report: setReported,
    }
    return { ask, actions }
  }, [id])

  return (
    <section className="talk" aria-label="Беседа">
      <Head chat={chat} onLeave={() => ask('chat.leave', {})} />
      <MessageList chat={id} actions={actions} written={written} isReadOnly={isReadOnly} />
      <TypingLine chat={id} />
      {error && (
        <Notice kind="fail" onClose={() => setError('')}>
          {error}
        </Notice>
      )}
      {isReadOnly ? (
        <p className="talk-closed">В канале пишут только админы</p>
      ) : (
        <Composer
          chat={chat}
          reply={reply}
          edit={edit}
          onDone={() => {
            setReply(undefined)
            setEdit(undefined)
            setWritten((count) => count + 1)
          }}
        />
      )}
      {reported && (
        <ReportDialog
          onClose={() => setReported(undefined)}
          onReport={(reason) => ask('report', { seq: reported.seq, reason })}
        />
      )}
    </section>
  )
}

/** One chat with its messages and the field to write in. */
export const Conversation = ({ chat }: { chat: CommunityChat }) => <OpenConversation key={chat.id} chat={chat} />
