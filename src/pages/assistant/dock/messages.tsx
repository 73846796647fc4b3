import { useShallow } from 'zustand/react/shallow'
import { Icon } from '#pages/kit/icons'
import { AIMED_CLICKS_ONLY, Button, Spinner, tip } from '#pages/kit/ui'
import { AgentFailure } from '#pages/programs/network'
import type { AgentPlan } from '#shared/assistant'
import { plural } from '#shared/base'
import { isCommand, type StepMessage, type YeltChatMessage } from './chats.ts'
import { activeChat, useYeltChat } from './store.ts'
import { TargetChip } from './target-chip.tsx'
import { describeAction, fmtTime, toolIcon } from './texts.ts'

const isStep = (message: YeltChatMessage): message is StepMessage => message.kind === 'step'

/** Steps that follow each other are one list. */
function groupMessages(
  messages: readonly YeltChatMessage[],
): (StepMessage[] | Exclude<YeltChatMessage, StepMessage>)[] {
  const blocks: ReturnType<typeof groupMessages> = []
  for (const message of messages) {
    const last = blocks.at(-1)
    if (!isStep(message)) blocks.push(message)
    else if (Array.isArray(last)) last.push(message)
    else blocks.push([message])
  }
  return blocks
}

interface MessagesProps {
  messages: readonly YeltChatMessage[]
  /** The run of this chat is at work. */
  busy: boolean
}

export function Messages({ messages, busy }: MessagesProps) {
  const current = busy ? messages.findLast(isStep) : undefined
  return groupMessages(messages).map((block) =>
    Array.isArray(block) ? (
      <ol key={block[0]!.id} className="yelt-steps">
        {block.map((step) => (
          <li key={step.id}>
            {step === current ? <Spinner /> : <Icon name={toolIcon(step.tool)} size={14} />}
            <span>{step.text}</span>
            <TargetChip target={step} />
          </li>
        ))}
      </ol>
    ) : (
      <Message key={block.id} message={block} repeat={block === messages.at(-1) ? repeatLast : undefined} />
    ),
  )
}

function repeatLast(): void {
  const last = activeChat(useYeltChat.getState()).messages.findLast(isCommand)
  if (last?.kind === 'user') void useYeltChat.getState().submit(last.text)
}

interface MessageProps {
  message: Exclude<YeltChatMessage, StepMessage>
  /** Gives the last command again; only the newest message has it. */
  repeat: (() => void) | undefined
}

function Message({ message, repeat }: MessageProps) {
  switch (message.kind) {
    case 'user':
      return (
        <div className="yelt-user">
          <p>{message.text}</p>
          <small>
            {message.source === 'voice' && (
              <span {...tip('Сказано голосом')}>
                <Icon name="mic" size={12} />
              </span>
            )}
            {fmtTime(message.at)}
          </small>
        </div>
      )
    case 'agent':
      return (
        <div className="yelt-agent" data-final={message.final || undefined}>
          <span aria-hidden>🧭</span>
          <p>
            {message.final && <strong>Итог</strong>}
            {message.text}
          </p>
        </div>
      )
    case 'plan':
      return <PlanCard plan={message.plan} />
    case 'error':
      return (
        <div className="yelt-error">
          <Icon name="info" size={14} />
          <p>
            <AgentFailure text={message.text} at={message.at} repeat={repeat} />
            {message.code === 'rate-limit' && <small>Лимит — 6 команд в минуту.</small>}
          </p>
        </div>
      )
    case 'note':
      return <p className="yelt-note">{message.text}</p>
    default:
      return null // of a newer version
  }
}

function PlanCard({ plan }: { plan: AgentPlan }) {
  const { summary, actions, source, needsConfirm, planId } = plan
  const waits = useYeltChat(({ run }) => run?.planId === planId && run.awaitingConfirm)
  const { confirm, cancel } = useYeltChat(useShallow((state) => ({ confirm: state.confirm, cancel: state.cancel })))
  const count = actions.length
  return (
    <section className="yelt-plan" data-danger={needsConfirm || undefined} aria-label={summary}>
      <strong>{summary}</strong>
      <small>
        {count} {plural(count, 'действие', 'действия', 'действий')} · разобрано{' '}
        {source === 'brain' ? 'моделью' : 'мгновенно'}
      </small>
      <ol>
        {actions.map((action, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a plan never changes
          <li key={i}>
            {describeAction(action)} {'pane' in action && <TargetChip target={{ paneId: action.pane }} />}
          </li>
        ))}
      </ol>
      {waits && (
        // The plan comes by itself, perhaps under a pointer that is about to press.
        <div className="yelt-plan-buttons" {...AIMED_CLICKS_ONLY}>
          <Button kind="primary" onClick={confirm}>
            Выполнить
          </Button>
          <Button onClick={cancel}>Отмена</Button>
        </div>
      )}
    </section>
  )
}
