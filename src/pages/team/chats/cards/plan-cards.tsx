import { createContext, use, useLayoutEffect, useRef, useState } from 'react'
import { Button, TextArea } from '#pages/kit/ui'
import type { ChatItem } from '#shared/programs/chats'
import { FileChip } from '../file-chip.tsx'
import { Markdown } from '../markdown/markdown.tsx'
import { Card, keepButtonsInView, type RequestProps, useBegun } from './card.tsx'

/** Sends a message that asks for a plan's implementation. Absent while the chat is busy, and in a read-only one. */
export const ImplementPlan = createContext<((message: string) => void) | undefined>(undefined)

/** A long plan shows its beginning first. */
function PlanText({ text }: { text: string }) {
  const [folded, setFolded] = useState(true)
  const place = useRef<HTMLDivElement>(null)

  useLayoutEffect(() => {
    const box = place.current?.firstElementChild
    if (box && box.scrollHeight <= box.clientHeight) setFolded(false)
  }, [])

  return (
    <>
      <div ref={place}>
        <Markdown text={text} className={folded ? 'chat-plan-folded' : ''} />
      </div>
      {folded && (
        <Button kind="link" onClick={() => setFolded(false)}>
          Развернуть план
        </Button>
      )}
    </>
  )
}

export function PlanApproval({ item, onAnswer }: RequestProps) {
  const { plan, planFilePath } = item
  const [remarks, setRemarks] = useBegun(item)
  const [hasRemarks, setHasRemarks] = useState(remarks !== '')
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
          {!hasRemarks ? (
            <Button kind="quiet" onClick={() => setHasRemarks(true)}>
              Замечания к плану…
            </Button>
          ) : (
            <Button
              disabled={!remarks.trim() && 'Сначала напишите замечания'}
              onClick={() => onAnswer({ behavior: 'deny', message: remarks.trim() })}
            >
              Отправить замечания
            </Button>
          )}
        </>
      }
    >
      {plan && <PlanText text={plan} />}
      {hasRemarks && (
        <TextArea
          label="Замечания к плану"
          placeholder="Что поправить в плане?"
          autoFocus
          onFocus={keepButtonsInView}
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
