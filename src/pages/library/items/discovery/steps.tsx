import { useLayoutEffect, useRef } from 'react'
import { Hint, Notice } from '#pages/kit/ui'
import { Permissions } from './permissions.tsx'
import { Question } from './question.tsx'
import { RunLog } from './run-log.tsx'
import { type Runner, useDiscovery } from './use-discovery.ts'
import './discovery.css'

interface StepsProps {
  root: string
  initialQuery: string
  runner: Runner
}

/** A control that is disabled loses the focus; whoever works by keyboard gets it back when the request has ended. */
function useKeptFocus(busy: boolean) {
  const kept = useRef<Element>(null)
  useLayoutEffect(() => {
    if (busy) kept.current = document.activeElement
    else if (kept.current instanceof HTMLElement) kept.current.focus({ preventScroll: true })
  }, [busy])
}

export function Steps({ root, initialQuery, runner }: StepsProps) {
  const discovery = useDiscovery(root, initialQuery, runner)
  const { busy } = runner
  const message = runner.message || discovery.journalError
  useKeptFocus(busy)

  return (
    <div className="discovery">
      <Hint>
        Поиск по каталогу → проверка согласованных кандидатов по порядку → отдельная активация. Никакой автоматической
        отправки задания агенту.
      </Hint>
      <fieldset className="discovery-columns" disabled={busy}>
        <div className="discovery-column">
          <Question discovery={discovery} />
          {discovery.plan && <Permissions plan={discovery.plan} discovery={discovery} />}
        </div>
        <RunLog discovery={discovery} runner={runner} />
      </fieldset>
      {message && <Notice kind="fail">{message}</Notice>}
    </div>
  )
}
