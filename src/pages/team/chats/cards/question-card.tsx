import { useId, useState } from 'react'
import { Badge, Button, TextInput } from '#pages/kit/ui'
import { objectOrEmpty, onlyTexts, parsedOrNothing, textOrEmpty } from '#shared/base'
import type { ChatQuestion } from '#shared/programs/chats'
import { Card, type RequestProps, useBegun } from './card.tsx'

interface Reply {
  /** In the order in which they were chosen. */
  labels: readonly string[]
  free: string
}

const NO_REPLY: Reply = { labels: [], free: '' }

/** Empty while the question is open. A remark beside a choice is sent with it. */
function answerOf({ multiSelect }: ChatQuestion, { labels, free }: Reply): string | string[] {
  const given = [...labels, free.trim()].filter(Boolean)
  return given.length > 1 || (multiSelect && labels.length > 0) ? given : (given[0] ?? '')
}

const readReplies = (begun: string): [id: string, reply: Reply][] =>
  Object.entries(objectOrEmpty(parsedOrNothing(begun))).map(([id, reply]) => {
    const { labels, free } = objectOrEmpty(reply)
    return [id, { labels: onlyTexts(labels), free: textOrEmpty(free) }]
  })

/** What the user has written himself, and not merely chosen. */
export const remarksIn = (begun: string): string =>
  readReplies(begun)
    .flatMap(([, { free }]) => free.trim() || [])
    .join('\n')

interface QuestionBlockProps {
  question: ChatQuestion
  reply: Reply
  onChange(reply: Reply): void
}

function QuestionBlock({ question: { header, question, options, multiSelect, secret }, ...own }: QuestionBlockProps) {
  const { reply, onChange } = own
  const group = useId()

  function choose(label: string) {
    const others = multiSelect ? reply.labels.filter((chosen) => chosen !== label) : []
    onChange({ ...reply, labels: multiSelect && reply.labels.includes(label) ? others : [...others, label] })
  }

  return (
    <fieldset className="chat-question">
      <legend>
        {header && <Badge>{header}</Badge>} {question}
      </legend>
      {options.map(({ label, description }) => (
        <label key={label}>
          <input
            type={multiSelect ? 'checkbox' : 'radio'}
            name={group}
            checked={reply.labels.includes(label)}
            onChange={() => choose(label)}
          />
          <span>
            {label}
            {description && <small>{description}</small>}
          </span>
        </label>
      ))}
      <TextInput
        label="Свой ответ"
        placeholder="Свой ответ…"
        type={secret ? 'password' : 'text'}
        value={reply.free}
        onChange={(free) => onChange({ ...reply, free })}
      />
    </fieldset>
  )
}

export function QuestionCard({ item, onAnswer }: RequestProps) {
  const { title, questions = [] } = item
  const [begun, setBegun] = useBegun(item)
  /** Kept nowhere else. */
  const [secrets, setSecrets] = useState<Readonly<Record<string, Reply>>>({})
  const replies = new Map([...readReplies(begun), ...Object.entries(secrets)])
  const replyTo = (id: string) => replies.get(id) ?? NO_REPLY
  const change = ({ id, secret }: ChatQuestion, reply: Reply) =>
    secret
      ? setSecrets({ ...secrets, [id]: reply })
      : setBegun(JSON.stringify({ ...Object.fromEntries(readReplies(begun)), [id]: reply }))
  const answers = questions.map((question) => [question.id, answerOf(question, replyTo(question.id))] as const)
  return (
    <Card
      icon="question"
      title={title || 'Агент спрашивает'}
      actions={
        <>
          <Button
            kind="primary"
            disabled={answers.some(([, answer]) => answer.length === 0) && 'Сначала ответьте на каждый вопрос'}
            onClick={() => onAnswer({ behavior: 'allow', answers: Object.fromEntries(answers) })}
          >
            Ответить
          </Button>
          <Button kind="quiet" onClick={() => onAnswer({ behavior: 'deny', message: 'Человек пропустил вопрос' })}>
            Пропустить
          </Button>
        </>
      }
    >
      {questions.map((question) => (
        <QuestionBlock
          key={question.id}
          question={question}
          reply={replyTo(question.id)}
          onChange={(reply) => change(question, reply)}
        />
      ))}
    </Card>
  )
}
