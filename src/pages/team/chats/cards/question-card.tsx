import { useId, useState } from 'react'
import { Badge, Button, TextInput } from '#pages/kit/ui'
import type { ChatQuestion } from '#shared/programs/chats'
import { Card, type RequestProps } from './card.tsx'

interface Reply {
  /** In the order in which they were chosen. */
  labels: readonly string[]
  free: string
}

const NO_REPLY: Reply = { labels: [], free: '' }

/** Empty while the question is open. */
function answerOf({ multiSelect }: ChatQuestion, { labels, free }: Reply): string | string[] {
  const own = free.trim()
  if (multiSelect && labels.length > 0) return own ? [...labels, own] : [...labels]
  return own || (labels[0] ?? '')
}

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

export function QuestionCard({ item: { title, questions = [] }, onAnswer }: RequestProps) {
  const [replies, setReplies] = useState(() => new Map<string, Reply>())
  const replyTo = (id: string) => replies.get(id) ?? NO_REPLY
  const answers = questions.map((question) => [question.id, answerOf(question, replyTo(question.id))] as const)
  return (
    <Card
      icon="question"
      title={title || 'Агент спрашивает'}
      actions={
        <>
          <Button
            kind="primary"
            disabled={answers.some(([, answer]) => answer.length === 0)}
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
          onChange={(reply) => setReplies(new Map(replies).set(question.id, reply))}
        />
      ))}
    </Card>
  )
}
