import { type KeyboardEvent, type RefObject, useRef } from 'react'
import { AIMED_CLICKS_ONLY, Badge, Button, TextArea, tip } from '#pages/kit/ui'
import { mark, send } from '../actions.ts'
import type { DecisionOption, PaneRow } from '../service/records.ts'
import { proposalKey, setText, useQueue } from '../state.ts'
import { say } from '../toast.tsx'
import './decision.css'

/** A place that the user has yet to fill in: "[сумма]". */
const GAP = /\[[^\]\r\n]{1,60}\]/

export const hasGap = (text: string): boolean => GAP.test(text)

const isModEnter = ({ key, ctrlKey, metaKey }: KeyboardEvent) => key === 'Enter' && (ctrlKey || metaKey)

async function copy(text: string) {
  try {
    await yelto.clipboardWrite(text)
    say('Текст скопирован, отправьте сами и нажмите «Сделал»')
  } catch {
    say('Не удалось скопировать')
  }
}

function approve(row: PaneRow, text: string): void {
  if (row.send) void send(row, text, 'tg')
  else if (row.approve) void send(row, `Одобряю. ${row.approve}\n\n${text}`, 'approve')
  else void copy(text)
}

function ProposalHint({ row, gap }: { row: PaneRow; gap: boolean }) {
  if (gap) return <small data-warn>впишите значения в [скобках]</small>
  if (row.send) return <small>сразу в Telegram · {row.send.name}</small>
  if (!row.approve) return <small>отправите сами</small>
  return (
    <small className="ui-label" {...tip(row.approve)}>
      агенту: {row.approve}
    </small>
  )
}

/**
 * The case as it was when the user began to rewrite its proposal: while he is at it, and until his text has gone out, no later
 * one takes it from him. One for somebody else does: the service would send him that text.
 */
function useHeld(row: PaneRow, field: RefObject<HTMLTextAreaElement | null>): PaneRow {
  const held = useRef(row)
  const isChanged = useQueue(({ props }) => proposalKey(held.current) in props)
  const isOnItsWay = useQueue(({ sending, errors }) => sending.has(row.id) || row.id in errors)
  const isAtIt = field.current !== null && document.activeElement === field.current
  const isHeld = isChanged && (isAtIt || isOnItsWay)
  if (!isHeld || held.current.send?.name !== row.send?.name) held.current = row
  return held.current
}

/** A text that the service has written for the user, who may change it before it goes out. */
function Proposal({ row: latest }: { row: PaneRow }) {
  const field = useRef<HTMLTextAreaElement>(null)
  const row = useHeld(latest, field)
  const { id, proposal = '' } = row
  const key = proposalKey(row)
  const text = useQueue(({ props }) => props[key] ?? proposal)
  const busy = useQueue(({ sending }) => sending.has(id))
  const gap = hasGap(text)
  const possible = !busy && !gap && text.trim() !== ''
  const verb = row.send ? 'Отправить' : row.approve ? 'Одобрить' : 'Скопировать'
  const submit = () => approve(row, text.trim())
  const label = row.proposal_label ?? 'Предлагаю'

  return (
    <div className="queue-proposal">
      <header>
        <b>{label}</b>
        {text !== proposal && (
          <Button kind="link" disabled={busy} onClick={() => setText('props', key)}>
            как было
          </Button>
        )}
      </header>
      <TextArea
        ref={field}
        label={label}
        rows={1}
        readOnly={busy}
        value={text}
        onChange={(changed) => setText('props', key, changed)}
        onKeyDown={(event) => {
          if (!isModEnter(event)) return
          event.preventDefault()
          if (possible) submit()
        }}
      />
      <footer>
        {/* Another one for each text: a click takes a while, and what came meanwhile has not been read. */}
        <Button
          key={key}
          kind="primary"
          icon={row.send ? 'send' : 'check'}
          disabled={busy || (!possible && (gap ? 'Заполните пропуск в ответе' : 'Сначала напишите ответ'))}
          onClick={submit}
          {...AIMED_CLICKS_ONLY}
          {...tip(`${verb} (Ctrl+Enter)`)}
        >
          {busy ? 'Отправляю…' : verb}
        </Button>
        <ProposalHint row={row} gap={gap} />
      </footer>
    </div>
  )
}

async function choose(row: PaneRow, index: number): Promise<void> {
  const option = row.options[index]
  if (!option) return
  if (option.reply.trim()) await send(row, option.reply, 'choice')
  else if (await mark(row, 'done')) say('Дело закрыто')
}

const optionKey = ({ label, reply }: DecisionOption): string => `${label}\n${reply}`

function Options({ row }: { row: PaneRow }) {
  const { id, options } = row
  const pickedKey = useQueue(({ picks }) => picks[id])
  const place = options.findIndex((option) => optionKey(option) === pickedKey)
  const picked = Math.max(0, place)
  const busy = useQueue(({ sending }) => sending.has(id))
  const { reply = '' } = options[picked] ?? {}
  const submit = (index = picked) => busy || void choose(row, index)

  return (
    <div
      className="queue-options"
      role="radiogroup"
      aria-label="Варианты решения"
      onKeyDown={(event) => {
        if (!isModEnter(event)) return
        event.preventDefault()
        submit()
      }}
    >
      <b>Выберите</b>
      {options.map((option, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: an option is its place in the list
        <label key={index} onDoubleClick={() => submit(index)}>
          <input
            type="radio"
            name={`queue-${id}`}
            checked={index === picked}
            onChange={() => setText('picks', id, optionKey(option))}
          />
          <span>
            <b>{option.label}</b> {option.recommended && <Badge tone="accent">советую</Badge>}
            {option.detail && <small>{option.detail}</small>}
          </span>
        </label>
      ))}
      <footer>
        <Button
          key={`${row.ask}\n${reply}`}
          kind="primary"
          disabled={busy}
          onClick={() => submit()}
          {...AIMED_CLICKS_ONLY}
          {...tip('Отправить выбор агенту (Ctrl+Enter)')}
        >
          {busy ? 'Отправляю…' : 'Выбрать'}
        </Button>
        {reply.trim() ? (
          <small className="ui-label" {...tip(reply)}>
            агенту: {reply}
          </small>
        ) : (
          <small>агенту ничего не уйдёт, дело закроется</small>
        )}
      </footer>
    </div>
  )
}

/** What the user can decide with a click: a proposal, a choice, or both. */
export function Decision({ row }: { row: PaneRow }) {
  const { proposal, options } = row
  const isNote = options.length > 0 && !row.send
  return (
    <>
      {proposal && isNote && (
        <div className="queue-proposal">
          <b>{row.proposal_label ?? 'Предлагаю'}</b>
          <p>{proposal}</p>
        </div>
      )}
      {proposal && !isNote && <Proposal row={row} />}
      {options.length > 0 && <Options row={row} />}
    </>
  )
}
