import { memo } from 'react'
import { Icon } from '#pages/kit/icons'
import { Badge, Notice, Spinner } from '#pages/kit/ui'
import { type ChatItem, type ChatTurn, INTERRUPTED } from '#shared/programs/chats'
import { withoutRules } from '#shared/team/tasks'
import { type Decide, TurnOfCards } from '../cards/card.tsx'
import { PermissionCard } from '../cards/permission-card.tsx'
import { PlanCard } from '../cards/plan-cards.tsx'
import { FileChip } from '../file-chip.tsx'
import { Markdown } from '../markdown/markdown.tsx'
import { usageLine } from '../usage.ts'
import { Failed, Interrupted } from './failed.tsx'
import { groupItems, type ItemGroup } from './groups.ts'
import { ThinkingFold, ToolRow, ToolsFold } from './rows.tsx'

/** The text for a stopped turn, which some programs give as the reason too. */
const STOPPED = 'Остановлено'
const SOURCE_LABEL = { routine: 'рутина', agent: 'от агента', yelt: 'YeltoAgent', self: '' }

function UserPart({ user: { text: sent, attachments = [], source } }: Pick<ChatTurn, 'user'>) {
  const { text, rules } = withoutRules(sent)
  if (!text && attachments.length === 0) return null
  const label = source && SOURCE_LABEL[source]
  return (
    <div className="chat-user">
      {(text || label) && (
        <p>
          {label && <Badge tone="accent">{label}</Badge>}
          {text}
        </p>
      )}
      {rules && (
        <details>
          <summary>Правила задачи</summary>
          <p>{rules}</p>
        </details>
      )}
      {attachments.length > 0 && (
        <div className="chat-files">
          {attachments.map(({ path, name, mime }) => (
            <FileChip key={path} path={path} name={name} image={mime.startsWith('image/')} />
          ))}
        </div>
      )}
    </div>
  )
}

const Item = memo(function Item({ item, ended, decide }: { item: ChatItem; ended: boolean; decide: Decide }) {
  switch (item.kind) {
    case 'text':
      return item.text.trim() ? <Markdown text={item.text} /> : null
    case 'thinking':
      // A turn that was stopped in mid-thought never hears the thought's end.
      return <ThinkingFold item={ended ? { ...item, done: true } : item} />
    case 'tool':
      return <ToolRow item={item} />
    case 'permission':
      return <PermissionCard item={item} decide={decide} />
    case 'plan':
      return <PlanCard item={item} />
    case 'error':
      return <Notice kind="fail">{item.message}</Notice>
  }
})

/** Plans and errors of one turn may share an id; they stay in their places. */
function keyOf(group: ItemGroup, place: number): string {
  if (group.kind === 'tools') return `tools ${group.items[0]?.id}`
  const { kind, id } = group.item
  return kind === 'plan' || kind === 'error' ? `${kind} ${id} ${place}` : `${kind} ${id}`
}

/** Programs say an error first and then end the turn with it. */
const repeatsError = ({ status, error }: ChatTurn, item: ChatItem): boolean =>
  status === 'error' && (item.kind === 'text' ? item.text === error : item.kind === 'error' && item.message === error)

/** Programs repeat their last words as the result, sometimes cut short. */
function addsToItems({ finalText = '', items, status, error }: ChatTurn): boolean {
  if (status === 'error' && finalText === error) return false
  let end = finalText.length
  while (/[.…\s]/.test(finalText.charAt(end - 1))) end--
  const last = items.findLast((item) => item.kind === 'text')?.text ?? ''
  return !last.trim().startsWith(finalText.slice(0, end).trim())
}

function Ending({ turn, last, lastAsked }: Pick<TurnProps, 'turn' | 'last' | 'lastAsked'>) {
  const { status, question, items, error, usage, startedAt, endedAt } = turn
  if (status === 'working') {
    if (!last || items.some((item) => item.kind === 'permission' && !item.resolved)) return null
    if (question) {
      return (
        <p className="chat-row" role="status">
          <Icon name="question" size={14} />
          Ждёт вашего ответа. {question}
        </p>
      )
    }
    return (
      <p className="chat-row" role="status">
        <Spinner />
        {items.length > 0 ? 'Работает…' : 'Думает…'}
      </p>
    )
  }
  const spent = usageLine(usage, endedAt === undefined ? undefined : endedAt - startedAt)
  return (
    <>
      {status === 'error' && <Failed turn={turn} last={last || lastAsked} />}
      {status === 'max_turns' && (
        <Notice>Достигнут лимит ходов модели — напишите «продолжай», чтобы агент работал дальше</Notice>
      )}
      {status === 'stopped' &&
        (last && error === INTERRUPTED ? (
          <Interrupted />
        ) : (
          <p className="chat-note">{error && error !== STOPPED ? `${STOPPED} · ${error}` : STOPPED}</p>
        ))}
      {spent && <p className="chat-note">{spent}</p>}
    </>
  )
}

interface TurnProps {
  turn: ChatTurn
  last: boolean
  /** Only turns that the agent has begun by itself come after it: they answer nothing that has failed here. */
  lastAsked: boolean
  /** So many rows at its beginning are not drawn yet, and then neither is the user's message. */
  skipped: number
  decide: Decide
}

export const Turn = memo(function Turn({ turn, last, lastAsked, skipped, decide }: TurnProps) {
  const rows = groupItems(turn.items).slice(skipped)
  return (
    <article className="chat-turn">
      {skipped === 0 && <UserPart user={turn.user} />}
      <TurnOfCards value={turn.id}>
        {rows.map((group, index) => {
          const key = keyOf(group, skipped + index)
          if (group.kind === 'tools') return <ToolsFold key={key} tools={group.items} />
          if (repeatsError(turn, group.item)) return null
          return <Item key={key} item={group.item} ended={turn.status !== 'working'} decide={decide} />
        })}
      </TurnOfCards>
      {turn.finalText && addsToItems(turn) && <Markdown text={turn.finalText} />}
      <Ending turn={turn} last={last} lastAsked={lastAsked} />
    </article>
  )
})
