import { useState } from 'react'
import {
  Button,
  Field,
  Group,
  Hint,
  Loaded,
  Notice,
  type Option,
  onReturn,
  Picker,
  Row,
  Segmented,
  Toggle,
  useLoad,
} from '#pages/kit/ui'
import type { SettingsPageProps } from '#pages/model/parts'
import { mayRestart } from '#pages/model/statuses'
import type { NetMode, NetPolicy, NetSnapshot, RouteCheck } from '#shared/programs/network'
import { Accounts } from './accounts.tsx'
import { Engine } from './engine.tsx'
import { Proxies, proxyOptions } from './proxies.tsx'
import { useTask } from './use-task.ts'
import './network.css'

const MODE_HINTS: Record<NetMode, string> = {
  system:
    'Приложение сеть не трогает: агенты ходят с теми настройками, с которыми оно запущено. Прокси рабочего стола видят не все: если его включает ваш VPN, добавьте его ниже и выберите «Через прокси».',
  proxy: 'Агенты идут через прокси. Если он не отвечает, новый агент запустится напрямую и предупредит об этом.',
  strict:
    'Без работающего прокси агент не запустится, а те, что ходят напрямую, сразу перезапускаются. Обычные терминалы тоже получают адрес прокси.',
}

/** Each is also told before its choice: the strict one restarts agents at once. */
const MODES: readonly Option<NetMode>[] = [
  { value: 'system', label: 'Как весь компьютер', title: MODE_HINTS.system },
  { value: 'proxy', label: 'Через прокси', title: MODE_HINTS.proxy },
  { value: 'strict', label: 'Только через прокси', title: MODE_HINTS.strict },
]

const ask = () => yelto.netSnapshot()
/** Nobody tells when a VPN is connected or lost. */
function watch(changed: () => void): () => void {
  const ends = [yelto.onNetChanged(changed), onReturn(changed)]
  return () => {
    for (const end of ends) end?.()
  }
}

function checkText({ ok, proxyName, latencyMs, exitIp, location, error }: RouteCheck): string {
  const found = ok ? [`провайдер отвечает за ${latencyMs} мс`, exitIp, location] : [error]
  return `${proxyName ? `Через «${proxyName}»` : 'Напрямую'}: ${found.filter(Boolean).join(' · ')}`
}

function Policy({ snapshot: { policy, proxies, diagnostics } }: { snapshot: NetSnapshot }) {
  const saving = useTask()
  const checking = useTask()
  const [check, setCheck] = useState<RouteCheck>()
  const proxyId = policy.mode === 'system' ? '' : policy.defaultProxyId
  function set(patch: Partial<NetPolicy>) {
    setCheck(undefined)
    void saving.run(() => yelto.netSetPolicy(patch))
  }
  return (
    <Group title="Как агенты выходят в сеть">
      {saving.error && <Notice kind="fail">Не сохранено: {saving.error}</Notice>}
      <Field label="Сценарий" hintText={MODE_HINTS[policy.mode]}>
        <Segmented label="Сценарий" value={policy.mode} options={MODES} onChange={(mode) => set({ mode })} />
      </Field>
      {policy.mode !== 'system' && (
        <Field label="Прокси по умолчанию" hintText="Для всех агентов и для аккаунтов без своего прокси.">
          <Picker
            label="Прокси по умолчанию"
            value={policy.defaultProxyId}
            options={proxyOptions(proxies, 'Не выбран')}
            onChange={(defaultProxyId) => set({ defaultProxyId })}
          />
        </Field>
      )}
      {policy.mode !== 'system' && !proxyId && (
        <Notice kind="warn">
          Прокси не выбран: агенты без своего прокси{' '}
          {policy.mode === 'strict' ? 'не запустятся' : 'идут в сеть напрямую'}.
        </Notice>
      )}
      <Toggle
        label="Запускать агентов только при включённом VPN"
        hintText={
          diagnostics.vpn.length > 0 ? `Сейчас подключён: ${diagnostics.vpn.join(', ')}.` : 'Сейчас VPN не найден.'
        }
        checked={policy.requireVpn}
        onChange={(requireVpn) => set({ requireVpn })}
      />
      <Row>
        <Button
          disabled={
            checking.busy ||
            (policy.mode === 'strict' && !proxyId && 'Сначала выберите прокси: в строгом режиме без него связи нет')
          }
          onClick={() => checking.run(async () => setCheck(await yelto.netCheck(proxyId)))}
        >
          {checking.busy ? 'Проверяю…' : 'Проверить связь'}
        </Button>
        <span className="net-state" role="status" data-color={check?.ok ? 'run' : 'fail'}>
          {!checking.busy && (checking.error || (check && checkText(check)))}
        </span>
      </Row>
      {diagnostics.systemProxy && !proxyId && (
        <Hint>В окружении задан системный прокси {diagnostics.systemProxy}.</Hint>
      )}
    </Group>
  )
}

/** The agents that still have an earlier route or account. */
function Behind({ panes }: { panes: NetSnapshot['behind'] }) {
  const { busy, error, run } = useTask()
  if (panes.length === 0) return null
  const restart = async () => (await mayRestart(...panes.map(({ paneId }) => paneId))) && yelto.panesRenew()
  return (
    <Notice kind="warn">
      Агентов, которые работают с прежней сетью, прежним аккаунтом или без ключей MCP-серверов: {panes.length}. При
      перезапуске незаконченные ответы прервутся, но Claude Code, Codex и OpenCode продолжат с того же места.{' '}
      <Button size="small" disabled={busy} onClick={() => run(restart)}>
        Перезапустить сейчас
      </Button>
      {error}
    </Notice>
  )
}

export function NetworkSettings({ onClose }: SettingsPageProps) {
  return (
    <Loaded load={useLoad(ask, { watch })} waiting="Читаю настройки сети…" failed="Настройки сети не прочитаны">
      {(snapshot) => (
        <>
          {snapshot.problem && <Notice kind="fail">Защита сети: {snapshot.problem}.</Notice>}
          <Behind panes={snapshot.behind} />
          <Policy snapshot={snapshot} />
          <Proxies snapshot={snapshot} />
          <Accounts snapshot={snapshot} onClose={onClose} />
          <Engine snapshot={snapshot} />
        </>
      )}
    </Loaded>
  )
}
