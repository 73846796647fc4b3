import { useState } from 'react'
import { Button, tip } from '#pages/kit/ui'
import type { HostedAppAction } from '#shared/online/hosting'
import { DomainsPanel, EnvPanel, LogsPanel, type PanelProps } from './app-panels.tsx'
import { ConfirmIcon } from './confirm-icon.tsx'
import { appStatus } from './format.ts'
import { WebLink } from './parts.tsx'

const KIND_LABEL: Readonly<Record<string, string>> = {
  web: 'сайт с сервером',
  static: 'статический сайт',
  worker: 'фоновый процесс',
}

const PANELS = { logs: LogsPanel, env: EnvPanel, domains: DomainsPanel }

/** One application on a server. */
export function AppRow(props: PanelProps) {
  const { server, app, busy, run } = props
  const { name, kind, runtime, addons, url, domains, state, previous } = app
  const [open, setOpen] = useState<keyof typeof PANELS>()
  const Panel = open && PANELS[open]
  const [label, tone] = appStatus(server, app)
  const facts = [KIND_LABEL[kind] ?? kind, runtime !== 'static' && runtime, addons.join(', ')].filter(Boolean)

  const toggle = (panel: keyof typeof PANELS, text: string) => (
    <Button
      size="small"
      kind="quiet"
      aria-pressed={open === panel}
      onClick={() => setOpen(open === panel ? undefined : panel)}
    >
      {text}
    </Button>
  )
  const act = (action: HostedAppAction, done: string) => {
    const work = async () => (await yelto.hostingApp(server.id, name, action))?.notice
    return run(`${server.id}:${name}:${action}`, work, done)
  }
  const button = (action: HostedAppAction, text: string, done: string, tooltip = '') => (
    <Button
      size="small"
      kind="quiet"
      disabled={busy[`${server.id}:${name}:${action}`]}
      onClick={() => act(action, done)}
      {...(tooltip && tip(tooltip))}
    >
      {text}
    </Button>
  )

  return (
    <li className="hosting-app">
      <div className="hosting-app-head">
        <i className="hosting-dot" data-tone={tone} role="img" aria-label={label} {...tip(label)} />
        <div className="hosting-app-name">
          <b>{name}</b> <small>{facts.join(' · ')}</small>
          <div>
            {url && <WebLink address={url} />}
            {domains.map((domain) => (
              <WebLink key={domain} address={`https://${domain}`} />
            ))}
          </div>
        </div>
        <div className="hosting-buttons">
          {toggle('logs', 'Журнал')}
          {toggle('env', 'Переменные')}
          {kind !== 'worker' && toggle('domains', 'Домен')}
          {state === 'stopped' ? (
            button('start', 'Запустить', 'Запущено')
          ) : (
            <>
              {button('restart', 'Перезапустить', 'Перезапущено')}
              {button('stop', 'Остановить', 'Остановлено')}
            </>
          )}
          {previous && button('rollback', 'Откатить', 'Вернул прошлую версию', 'Вернуть прошлую версию')}
          <ConfirmIcon
            icon="trash"
            label="Удалить приложение"
            confirmLabel="Удалить вместе с данными?"
            busy={busy[`${server.id}:${name}:remove`]}
            onConfirm={() => act('remove', 'Приложение удалено')}
          />
        </div>
      </div>
      {Panel && <Panel {...props} />}
    </li>
  )
}
