import { createContext, use, useState } from 'react'
import { Button, TextArea } from '#pages/kit/ui'
import type { ChatItem } from '#shared/chat'
import { FileChip } from '../file-chip.tsx'
import { Markdown } from '../markdown/markdown.tsx'
import { Card, type RequestProps } from './card.tsx'

/** Sends a message that asks for a plan's implementation. Absent while the chat is busy, and in a read-only one. */
export const ImplementPlan = createContext<((message: string) => void) | undefined>(undefined)

export function PlanApproval({ item: { plan, planFilePath }, onAnswer }: RequestProps) {
  const [unfolded, setUnfolded] = useState(false)
  /** Absent until the user has some. */
  const [remarks, setRemarks] = useState<string>()
  return (
    <Card
      icon="prompt"
      title="План готов — реализовывать?"
      aside={planFilePath && <FileChip path={planFilePath} />}
      actions={
        <>
          <Button kind="primary" onClick={() => onAnswer({ behavior: 'allow' })}>
            Реализовать план
          </Button>
          {remarks === undefined ? (
            <Button kind="quiet" onClick={() => setRemarks('')}>
              Замечания к плану…
            </Button>
          ) : (
            <Button disabled={!remarks.trim()} onClick={() => onAnswer({ behavior: 'deny', message: remarks.trim() })}>
              Отправить замечания
            </Button>
          )}
        </>
      }
    >
      {plan && <Markdown text={plan} className={unfolded ? '' : 'chat-plan-folded'} />}
      {plan && !unfolded && (
        <Button kind="link" onClick={() => setUnfolded(true)}>
          Развернуть план
        </Button>
      )}
      {remarks !== undefined && (
        <TextArea
          label="Замечания к плану"
          placeholder="Что поправить в плане?"
          autoFocus
          value={remarks}
          onChange={setRemarks}
        />
      )}
    </Card>
  )
}

export function PlanCard({ item: { revision, text, planFilePath } }: { item: ChatItem<'plan'> }) {
  const implement = use(ImplementPlan)
  const [open, setOpen] = useState(false)
  return (
    <Card
      icon="prompt"
      title={`План · ревизия ${revision}`}
      aside={
        <>
          {planFilePath && <FileChip path={planFilePath} />}
          <Button kind="link" aria-expanded={open} onClick={() => setOpen(!open)}>
            {open ? 'Свернуть' : 'Показать'}
          </Button>
          {implement && (
            <Button size="small" onClick={() => implement(`Реализуй ревизию ${revision} плана:\n\n${text}`)}>
              Реализовать
            </Button>
          )}
        </>
      }
    >
      {open && <Markdown text={text} />}
    </Card>
  )
}
