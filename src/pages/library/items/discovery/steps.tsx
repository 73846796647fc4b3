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

export function Steps({ root, initialQuery, runner }: StepsProps) {
  const discovery = useDiscovery(root, initialQuery, runner)
  const { busy } = runner
  const message = runner.message || discovery.journalError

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
