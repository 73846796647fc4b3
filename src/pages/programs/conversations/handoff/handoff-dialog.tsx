import { useEffect, useState } from 'react'
import { Button, Dialog, Hint, Meter, Notice, Progress, Toggle } from '#pages/kit/ui'
import { usePaneStatus } from '#pages/model/statuses'
import { providerLabel } from '../programs.ts'
import { useSessionStore } from '../store/store.ts'
import { planLosses, planSummary } from './plan-texts.ts'
import { type Handoff, useHandoff } from './use-handoff.ts'
import './handoff.css'

interface HandoffDialogProps extends Handoff {
  /** A box within another view; else a dialog of its own. */
  inline?: boolean
  title?: string
  intro?: string
  /** In place of the one that the pane's agent is at work. */
  warning?: string
  goLabel?: string
  /** Told when a run begins and ends. */
  onRunning?(running: boolean): void
  onCancel(): void
}

/** Shows what of a conversation would move and what would be lost, and lets the user decide. */
export function HandoffDialog(props: HandoffDialogProps) {
  const { target, paneId, fromPaneId, inline, intro, onRunning, onCancel } = props
  const working = usePaneStatus(paneId) === 'working'
  const warning = props.warning ?? (working && 'агент сейчас работает — незаконченный ответ прервётся')
  const { plan, loading, note, rewritten, running, carry, goOn } = useHandoff(props)
  const [keepHistory, setKeepHistory] = useState(true)
  useEffect(() => onRunning?.(running), [onRunning, running])

  const canCarry = !!plan && plan.messages > 0
  const carries = rewritten || (canCarry && keepHistory)
  const nothingToCopy = !!fromPaneId && !loading && !canCarry && !rewritten
  const cautions = new Set([
    ...(plan && carries ? planLosses(plan) : []),
    ...(warning ? [warning] : []),
    ...(plan?.warnings ?? []),
  ])
  const title =
    props.title ??
    (target.provider ? `Перенести беседу в ${providerLabel(target.provider)}?` : 'Переключить панель в терминал?')

  function goLabel(): string {
    if (running) return 'Переношу…'
    if (rewritten) return 'Перенести веткой'
    return carries || loading ? (props.goLabel ?? 'Перенести и перезапустить') : 'Переключить и перезапустить'
  }

  const body = (
    <>
      {intro && !nothingToCopy && <p>{intro}</p>}
      {loading && <Progress>Считаю, что переедет…</Progress>}
      {plan && !nothingToCopy && <p className="ho-summary">{planSummary(plan)}</p>}
      {nothingToCopy && !note && <p>В этой беседе ещё нет сообщений — переносить нечего.</p>}
      {!target.provider && <Hint>Терминал не ведёт беседу — история останется в прежнем CLI.</Hint>}
      {canCarry && (
        <Toggle label="перенести историю" checked={keepHistory} disabled={running} onChange={setKeepHistory} />
      )}
      {cautions.size > 0 && (
        <ul className="ho-cautions">
          {[...cautions].map((text) => (
            <li key={text}>
              <span>⚠</span> {text}
            </li>
          ))}
        </ul>
      )}
      {plan?.mode === 'digest' && (
        <Hint>Этот CLI своих сессий не отдаёт: беседа приедет дайджестом первым промптом.</Hint>
      )}
      {note && <Notice kind="warn">{note}</Notice>}
      {rewritten && (
        <Hint>
          Похоже, в беседе вернулись к одному из прежних сообщений. Её можно перенести веткой, такой, какая она сейчас.
          Прежняя история останется в списке сессий.
        </Hint>
      )}
      {(running || loading) && <Advance conversationId={plan?.conversationId ?? props.conversationId} />}
    </>
  )
  const buttons = nothingToCopy ? (
    <Button kind="primary" autoFocus onClick={onCancel}>
      Понятно
    </Button>
  ) : (
    <>
      <Button kind="quiet" disabled={running} onClick={onCancel}>
        Отмена
      </Button>
      {carries && !fromPaneId && (
        <Button disabled={running} onClick={goOn}>
          Без истории
        </Button>
      )}
      <Button kind="primary" disabled={running || loading} onClick={carries ? carry : goOn}>
        <span>{goLabel()}</span>
      </Button>
    </>
  )

  if (inline) {
    return (
      <fieldset className="ho-box inline" aria-label="Перенос беседы">
        <strong>{title}</strong>
        {body}
        <footer>{buttons}</footer>
      </fieldset>
    )
  }
  const label = fromPaneId ? 'Перенос беседы между терминалами' : 'Перенос беседы'
  return (
    <Dialog title={title} label={label} className="ho-dialog" footer={buttons} onClose={onCancel}>
      <div className="ho-box">{body}</div>
    </Dialog>
  )
}

/** How far reading or writing a long conversation has come. */
function Advance({ conversationId }: { conversationId?: string }) {
  const progress = useSessionStore((store) => store.progress)
  if (!progress?.total || progress.conversationId !== conversationId) return null
  return <Meter share={progress.done / progress.total} label="Ход переноса" />
}
