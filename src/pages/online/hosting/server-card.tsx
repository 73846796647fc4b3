import { Icon } from '#pages/kit/icons'
import { Button, tip } from '#pages/kit/ui'
import {
  type HostingServer,
  hostingLocationName,
  KEY_REFUSED,
  NO_ANSWER,
  RENEWED_FROM_BALANCE,
  RENTED_REFUSED,
  type RentedServerAction,
} from '#shared/online/hosting'
import { AppRow } from './app-row.tsx'
import { ConfirmIcon } from './confirm-icon.tsx'
import { day, gigabytes, rub, serverStatus } from './format.ts'
import { type Jobs, newestJob } from './jobs.ts'
import { Failure, Log, Pill } from './parts.tsx'
import type { Run } from './use-hosting.ts'

interface Props {
  server: HostingServer
  jobs: Jobs
  busy: Readonly<Record<string, boolean>>
  run: Run
}

function facts({ host, source, user, cloud }: HostingServer): string {
  const where = host ?? 'адрес появится после создания'
  if (source === 'own' || !cloud) return `${where} · свой сервер · ${user}`
  const { cpu, memoryMb, diskGb, billingMode, hourlyPrice, monthlyPrice, location, fundedThrough, autoRenew } = cloud
  return [
    where,
    `${cpu} vCPU, ${gigabytes(memoryMb)} ГБ, ${diskGb} ГБ`,
    billingMode === 'hourly' ? `${rub(hourlyPrice)} в час` : `${rub(monthlyPrice)} в месяц`,
    location && hostingLocationName(location),
    fundedThrough && `оплачен до ${day(fundedThrough)}`,
    !autoRenew && 'без продления',
  ]
    .filter(Boolean)
    .join(' · ')
}

/** The cloud tells no reason, and money is the usual one. True also of a server that has been paid for and isn't back yet. */
function whySuspended({ cloud }: HostingServer): string {
  const reason =
    cloud?.autoRenew === false
      ? 'кончилось оплаченное время. Включите продление: оно оплачивается с баланса облака.'
      : 'на балансе облака не хватило денег на продление.'
  const end = cloud?.deleteAfter
    ? ` Без продления сервер удалится вместе с данными после ${day(cloud.deleteAfter)}.`
    : ''
  return `Сервер приостановлен: скорее всего, ${reason}${end}`
}

/** A server with what runs on it. */
export function ServerCard({ server, jobs, busy, run }: Props) {
  const { id, name, source, host, simulated, status, runtime, apps, cloud } = server
  const job = newestJob(jobs, ({ serverId }) => serverId === id)
  const isRunning = job?.state === 'running'
  const isPreparing = isRunning && job.kind === 'prepare'
  const failure = job?.kind === 'prepare' && job.state === 'failed' ? job.error : undefined
  const isAway = runtime.state === 'unreachable'
  // What the server has refused then it may allow by now.
  const isOver =
    runtime.state === 'ready' || (!isAway && [KEY_REFUSED, RENTED_REFUSED, NO_ANSWER].includes(failure ?? ''))
  const isActive = source === 'cloud' && status === 'active'
  const isSuspended = source === 'cloud' && status === 'suspended'
  const isRenewed = cloud?.autoRenew !== false
  const canPrepare = host && !simulated && (runtime.state === 'missing' || isAway)

  const rented = (action: RentedServerAction, done: string) =>
    run(`${id}:${action}`, () => yelto.hostingServerAction(id, action), done)

  return (
    <section className="ui-card hosting-card" aria-label={`Сервер ${name}`}>
      <header>
        <Icon name="server" />
        <h3 {...tip(name)}>{name}</h3>
        <Pill status={isPreparing ? ['готовится…', 'warn'] : serverStatus(server)} />
        <p>{facts(server)}</p>
        <div className="hosting-buttons">
          {canPrepare && (
            <Button
              size="small"
              disabled={busy[`${id}:prepare`] || isPreparing}
              onClick={() => run(`${id}:prepare`, () => yelto.hostingPrepare(id), 'Сервер готов')}
            >
              Подготовить
            </Button>
          )}
          {isActive && (
            <Button
              size="small"
              kind="quiet"
              disabled={busy[`${id}:reboot`]}
              onClick={() => rented('reboot', 'Сервер перезагружается')}
            >
              Перезагрузить
            </Button>
          )}
          {(isActive || isSuspended) && !isRenewed && (
            <Button size="small" kind="quiet" onClick={() => rented('enable_renewal', 'Продление включено')}>
              Включить продление
            </Button>
          )}
          {isActive && isRenewed && (
            <Button size="small" kind="quiet" onClick={() => rented('cancel_renewal', 'Продление отключено')}>
              Отключить продление
            </Button>
          )}
          {source === 'cloud' && status !== 'closing' && (
            <ConfirmIcon
              icon="trash"
              label="Удалить сервер"
              confirmLabel="Точно удалить?"
              busy={busy[`${id}:delete`]}
              onConfirm={() => rented('delete', 'Сервер удаляется вместе с приложениями')}
            />
          )}
          {source === 'own' && (
            <ConfirmIcon
              icon="close"
              label="Убрать из списка"
              confirmLabel="Убрать из списка?"
              busy={busy[`${id}:forget`]}
              onConfirm={() =>
                run(
                  `${id}:forget`,
                  () => yelto.hostingRemoveServer(id),
                  'Сервер убран из списка. Сам сервер и приложения на нём не тронуты.',
                )
              }
            />
          )}
        </div>
      </header>
      <Failure>{isSuspended && whySuspended(server)}</Failure>
      {cloud?.autoRenew && !simulated && ['pending', 'active'].includes(status) && (
        <p className="ui-hint">{RENEWED_FROM_BALANCE}</p>
      )}
      {/* A new server lets nobody in until it has started. */}
      <Failure>{isAway && !isPreparing && runtime.error}</Failure>
      {isRunning && job.kind === 'deploy' && job.by && (
        <p>
          Публикует {job.by}: {job.app}
        </p>
      )}
      {(isPreparing || (isRunning && job.by)) && <Log small lines={job.lines.slice(-8)} />}
      {failure && !isOver && failure !== runtime.error && (
        <>
          <Failure>{failure}</Failure>
          {job && job.lines.length > 0 && <Log small lines={job.lines} />}
        </>
      )}
      {apps.length > 0 && (
        <ul>
          {apps.map((app) => (
            <AppRow key={app.name} server={server} app={app} busy={busy} run={run} />
          ))}
        </ul>
      )}
      {runtime.state === 'ready' && apps.length === 0 && <p className="ui-hint">Приложений пока нет.</p>}
    </section>
  )
}
