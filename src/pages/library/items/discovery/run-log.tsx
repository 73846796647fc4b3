import { useState } from 'react'
import { Button, Hint, Picker, Toggle, UNTICKED } from '#pages/kit/ui'
import type { DiscoveryRun, DiscoveryState } from '#shared/library/items'
import type { DiscoverySteps, Runner } from './use-discovery.ts'

const states: Record<DiscoveryState, string> = {
  probing: 'Проверяется',
  ready: 'Проверен, ещё не установлен',
  failed: 'Не найден рабочий кандидат',
  cancelled: 'Остановлен',
  interrupted: 'Прерван — нужен новый запуск',
  activating: 'Активируется',
  active: 'Активирован',
  unknown: 'Исход активации требует проверки',
}

interface RunProps {
  run: DiscoveryRun
  reload(): Promise<void>
  runner: Runner
}

/** The second permission: until now nothing of the project has changed. */
function Activation({ run, reload, runner }: RunProps) {
  const [confirmed, setConfirmed] = useState(false)
  const activate = () =>
    runner.run(async () => {
      await yelto.discoveryActivate(run.id, run.payloadHash ?? '', confirmed)
      setConfirmed(false)
      await reload()
    })
  const paths = run.skillText
    ? '.claude/skills и .agents/skills проекта'
    : '.mcp.json проекта для Claude Code (не конфиг Codex)'
  return (
    <>
      <p>
        Будут созданы только новые пути: {paths}. Существующие установки не заменяются. Новые сессии читают пакет с
        правами пользователя; активные агенты не перезапускаются.
      </p>
      {run.needsCredentials && (
        <p>
          После активации ключи сохраняются зашифрованными ключницей ОС. Это общее хранилище библиотеки: переменные
          доступны новым процессам агентов, не только этому проекту. После перезапуска до активации потребуется новая
          проверка с вводом ключей.
        </p>
      )}
      <Toggle
        label="Я просмотрел результат и разрешаю установить именно этот пакет и сохранить его ключи на указанных условиях."
        checked={confirmed}
        onChange={setConfirmed}
      />
      <Button kind="primary" disabled={!confirmed && UNTICKED} onClick={activate}>
        Активировать проверенный пакет
      </Button>
    </>
  )
}

function Run({ run, root, reload, runner }: RunProps & { root?: string }) {
  const stop = () =>
    runner.run(async () => {
      await yelto.discoveryStop(run.id)
      await reload()
    })
  return (
    <>
      <div role="status">
        <h4>{states[run.state]}</h4>
      </div>
      <Hint>
        Проект: {root}
        <br />
        ID: {run.id}
      </Hint>
      <ol className="discovery-list">
        {run.events.map(({ at, itemId, message }) => (
          <li key={`${at} ${itemId} ${message}`}>
            {itemId && <b>{itemId}: </b>}
            {message}
          </li>
        ))}
      </ol>
      {run.state === 'probing' && <Button onClick={stop}>Остановить подбор</Button>}
      {run.skillText && (
        <details open>
          <summary>Полный SKILL.md — сторонние инструкции</summary>
          <pre>{run.skillText}</pre>
        </details>
      )}
      {run.toolNames && (
        <>
          <h4>Объявленные инструменты</h4>
          <pre>{run.toolNames.join('\n')}</pre>
          <Hint>Это только список возможностей. Корректность выполнения инструментов ещё не проверена.</Hint>
        </>
      )}
      {run.state === 'ready' && <Activation run={run} reload={reload} runner={runner} />}
      {run.installedPaths?.map((path) => (
        <code key={path} className="discovery-path">
          {path}
        </code>
      ))}
    </>
  )
}

/** All probes of this profile, and what is left to do after one. */
export function RunLog({ discovery, runner }: { discovery: DiscoverySteps; runner: Runner }) {
  const { journal, selected, select, reload } = discovery
  const planOf = ({ planId }: DiscoveryRun) => journal.plans.find(({ id }) => id === planId)
  const options = journal.runs.toReversed().map((run) => ({
    value: run.id,
    label: `${states[run.state]} · ${planOf(run)?.query || run.id}`,
  }))
  return (
    <section className="discovery-column" aria-label="Журнал проверок">
      <h3>Журнал проверок</h3>
      <Picker
        label="Проверка"
        value={selected?.id ?? ''}
        options={[{ value: '', label: options.length > 0 ? 'Выберите проверку' : 'Проверок пока не было' }, ...options]}
        onChange={select}
      />
      {selected && (
        <Run key={selected.id} run={selected} root={planOf(selected)?.root} reload={reload} runner={runner} />
      )}
    </section>
  )
}
