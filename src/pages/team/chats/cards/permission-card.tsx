import { use, useEffect, useState } from 'react'
import { Icon, type IconName } from '#pages/kit/icons'
import { Badge, Button, TextArea, tip } from '#pages/kit/ui'
import { useChatSessions, withReturned } from '#pages/model/chats'
import { asWritten, inWrittenOrder, textOrEmpty } from '#shared/base'
import {
  type ChatItem,
  NOBODY_ANSWERED,
  NOT_NEEDED,
  type PermissionDecision,
  type PermissionKind,
  REFUSED,
  type ResolvedBy,
} from '#shared/programs/chats'
import { Card, ChatOfCards, type Decide, keepButtonsInView, type RequestProps, useBegun } from './card.tsx'
import { PlanApproval } from './plan-cards.tsx'
import { longerInput, previewInput, toolLabel } from './preview.ts'
import { QuestionCard, remarksIn } from './question-card.tsx'

type Request = ChatItem<'permission'>

const PERM_TITLE_ICON: Partial<Record<PermissionKind, IconName>> = {
  command: 'terminal',
  fileChange: 'edit',
  question: 'question',
}
const FOR_SESSION: readonly PermissionKind[] = ['tool', 'command', 'fileChange']
const RESOLVED_BY: Record<ResolvedBy, string> = { human: '', auto: ' · правилом', stop: ' · остановлено' }

function outcome({ permKind }: Request, { behavior, forSession }: PermissionDecision): string {
  if (permKind === 'question') return 'Отвечено'
  if (permKind === 'plan') return behavior === 'allow' ? 'План принят' : 'Замечания отправлены'
  if (behavior !== 'allow') return 'Отклонено'
  return forSession ? 'Разрешено на сессию' : 'Разрешено'
}

const Resolved = ({ title, allowed, text }: { title: string; allowed: boolean; text: string }) => (
  <div className="chat-row chat-resolved" data-allowed={allowed}>
    <Icon name={allowed ? 'check' : 'close'} size={14} />
    <span className="chat-row-name">{title}</span>
    <small>{text}</small>
  </div>
)

/** Of a question, its words are all that tells what was wanted. */
function Unanswered({ title, questions = [], resolved, resolvedBy = 'human' }: Request) {
  const text = `Без ответа${RESOLVED_BY[resolved ? resolvedBy : 'stop']}`
  if (questions.length === 0) return <Resolved title={title} allowed={false} text={text} />
  return (
    <Card icon="question" title={title} aside={<small>{text}</small>}>
      {questions.map(({ id, question }) => (
        <p key={id} className="chat-card-detail">
          {question}
        </p>
      ))}
    </Card>
  )
}

function ToolApproval({ item, onAnswer }: RequestProps) {
  const { permKind, title, toolName, input } = item
  const detail = asWritten(item.detail ?? '')
  const [reason, setReason] = useBegun(item)
  const [isRefusing, setRefusing] = useState(reason !== '')
  const [isWhole, setWhole] = useState(false)
  const preview = previewInput(toolName, input)
  const longer = permKind === 'tool' && longerInput(toolName, input, `${detail}\n${preview}`)
  // The detail of a command is its first line, which the preview shows anyway. Codex also tells why the command is to run.
  const told =
    detail && !preview.startsWith(detail)
      ? detail
      : permKind === 'command' && inWrittenOrder(textOrEmpty(input?.reason))
  const deny = (message: string) => onAnswer({ behavior: 'deny', message })
  return (
    <Card
      icon={PERM_TITLE_ICON[permKind] ?? 'shield'}
      title={title}
      aside={toolName && <Badge>{toolLabel(toolName)}</Badge>}
      actions={
        <>
          <Button kind="primary" onClick={() => onAnswer({ behavior: 'allow' })}>
            Разрешить
          </Button>
          {FOR_SESSION.includes(permKind) && (
            <Button
              onClick={() => onAnswer({ behavior: 'allow', forSession: true })}
              {...tip('Больше не спрашивать про это в текущей беседе')}
            >
              Разрешить на сессию
            </Button>
          )}
          {!isRefusing ? (
            <Button kind="quiet" onClick={() => setRefusing(true)}>
              Отклонить…
            </Button>
          ) : (
            <>
              <Button kind="danger" onClick={() => deny(reason.trim() || REFUSED)}>
                Отклонить
              </Button>
              <Button kind="quiet" onClick={() => deny(REFUSED)}>
                Без замечания
              </Button>
            </>
          )}
        </>
      }
    >
      {told && <p className="chat-card-detail">{told}</p>}
      {(preview || isWhole) && <pre className="chat-output">{isWhole ? longer : preview}</pre>}
      {longer && (
        <Button kind="link" aria-expanded={isWhole} onClick={() => setWhole(!isWhole)}>
          {isWhole ? 'Свернуть' : 'Здесь не всё. Показать целиком'}
        </Button>
      )}
      {isRefusing && (
        <TextArea
          label="Замечание"
          placeholder="Почему нет? Агент прочитает это как замечание (необязательно)"
          autoFocus
          onFocus={keepButtonsInView}
          value={reason}
          onChange={setReason}
        />
      )}
    </Card>
  )
}

interface PermissionCardProps {
  item: Request
  decide: Decide
}

export function PermissionCard({ item, decide }: PermissionCardProps) {
  const { title, permKind, resolved, resolvedBy = 'human', expired = false } = item
  const chat = use(ChatOfCards)
  const [begun, setBegun] = useBegun(item)
  const isOver = resolved !== undefined || expired
  // A plan may be approved with remarks on it typed already: the agent does not get them.
  const isPassedOver = permKind !== 'question' && resolved?.behavior === 'allow'
  const isByNobody = resolved?.message === NOBODY_ANSWERED
  const isUnread = !resolved || resolvedBy !== 'human' || isPassedOver || isByNobody
  useEffect(() => {
    if (!isOver || !begun) return
    setBegun('')
    const words = permKind === 'question' ? remarksIn(begun) : begun
    const { drafts, setDraft } = useChatSessions.getState()
    // The turn has ended under the user's hands: what he was writing goes on in the input.
    if (isUnread && words) setDraft(chat, withReturned(words, drafts[chat]))
  }, [isOver, isUnread, begun, setBegun, permKind, chat])
  if (isByNobody || (permKind === 'question' && resolvedBy !== 'human')) return <Unanswered {...item} />
  if (resolved?.message === NOT_NEEDED) return <Resolved title={title} allowed text={NOT_NEEDED} />
  if (resolved) {
    const text = outcome(item, resolved) + RESOLVED_BY[resolvedBy]
    return <Resolved title={title} allowed={resolved.behavior === 'allow'} text={text} />
  }
  if (expired) return <Unanswered {...item} />
  const request: RequestProps = { item, onAnswer: (decision) => decide(item.id, decision) }
  if (permKind === 'question' && item.questions?.length) return <QuestionCard {...request} />
  return permKind === 'plan' ? <PlanApproval {...request} /> : <ToolApproval {...request} />
}
