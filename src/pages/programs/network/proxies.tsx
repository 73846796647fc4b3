import { useCallback, useState } from 'react'
import {
  Badge,
  Button,
  ConfirmButton,
  CopyButton,
  EditableLabel,
  Field,
  Group,
  Notice,
  type Option,
  Row,
  TextArea,
  TextInput,
  tip,
  useLoad,
} from '#pages/kit/ui'
import { fmtWhen } from '#shared/base'
import type { NetSnapshot, ProxyView } from '#shared/programs/network'
import { tunnelLabel } from './store.ts'
import { useTask } from './use-task.ts'

/** A long list is shown by its beginning. */
const PREVIEW_LINES = 8
const WITHOUT_ENGINE = 'Прямой режим: приложение само говорит с этим прокси, без движка туннелей'

export const proxyOptions = (proxies: readonly ProxyView[], none: string): Option[] => [
  { value: '', label: none },
  ...proxies.map(({ id, name }) => ({ value: id, label: name })),
]

function ProxyCard({ proxy: { id, name, server, summary }, snapshot }: { proxy: ProxyView; snapshot: NetSnapshot }) {
  const { error, run } = useTask()
  const test = useTask()
  const [link, setLink] = useState<string>()
  const tunnel = snapshot.tunnels.find(({ proxyId }) => proxyId === id)
  const { text, color } = tunnelLabel(tunnel)
  // Nobody checks it again by itself, and the proxy may have gone or come back since.
  const checked = tunnel?.checkedAt && `проверено ${fmtWhen(tunnel.checkedAt)}`
  async function reveal() {
    const stored = await yelto.netRevealProxy(id)
    if (!stored) throw new Error('Ссылка не расшифрована: ключница ОС закрыта или сменилась.')
    setLink(stored)
  }
  return (
    <li className="ui-card net-card" aria-label={name}>
      <header>
        <EditableLabel value={name} onSubmit={(next) => run(() => yelto.netRenameProxy(id, next))} />
        {snapshot.policy.defaultProxyId === id && <Badge tone="accent">по умолчанию</Badge>}
        <div className="net-actions">
          <Button size="small" disabled={test.busy} onClick={() => test.run(() => yelto.netTestProxy(id))}>
            {test.busy ? 'Проверяю…' : 'Проверить'}
          </Button>
          <Button size="small" onClick={() => (link ? setLink(undefined) : run(reveal))}>
            {link ? 'Скрыть ссылку' : 'Показать ссылку'}
          </Button>
          <ConfirmButton
            size="small"
            label="Удалить"
            confirmLabel="Точно удалить?"
            onConfirm={() => run(() => yelto.netRemoveProxy(id))}
          />
        </div>
      </header>
      <p className="net-state">
        {name === server ? summary : `${summary} · ${server}`} ·{' '}
        <span
          role="status"
          className="net-state"
          data-color={color}
          {...(tunnel?.mode === 'direct' && tip(WITHOUT_ENGINE))}
        >
          {[text, tunnel?.exitIp, tunnel?.location, checked].filter(Boolean).join(' · ')}
        </span>
      </p>
      {link && (
        <p className="net-link">
          <code>{link}</code>
          <CopyButton text={link} />
        </p>
      )}
      {(error || test.error) && <Notice kind="fail">{error || test.error}</Notice>}
    </li>
  )
}

function AddProxies({ snapshot }: { snapshot: NetSnapshot }) {
  const [text, setText] = useState('')
  const [name, setName] = useState('')
  const [outcome, setOutcome] = useState<{ lines: string[]; failed: boolean }>()
  const { busy, error, run } = useTask()
  const { value: preview = [] } = useLoad(useCallback(() => yelto.netPreview(text), [text]))

  async function add() {
    const { added = [], skipped = 0, errors = [] } = (await yelto.netAddProxies(text, name)) ?? {}
    const counts = [`Добавлено: ${added.length}`, skipped > 0 && `уже были: ${skipped}`].filter(Boolean).join(', ')
    const more = errors.length > PREVIEW_LINES ? [`и ещё ${errors.length - PREVIEW_LINES}`] : []
    setOutcome({ lines: [`${counts}.`, ...errors.slice(0, PREVIEW_LINES), ...more], failed: errors.length > 0 })
    // What failed stays to be mended; what was taken will be skipped the next time.
    if (errors.length > 0) return
    setText((now) => (now === text ? '' : now))
    setName((now) => (now === name ? '' : now))
  }

  // The lines that were not understood matter most.
  const shown = preview.toSorted((a, b) => Number(a.ok) - Number(b.ok)).slice(0, PREVIEW_LINES)
  return (
    <Field
      label="Добавить прокси"
      hintText={snapshot.encrypted && 'Пароли и ключи хранятся зашифрованными ключницей ОС.'}
    >
      <TextArea
        label="Ссылки на прокси"
        className="net-paste"
        rows={3}
        value={text}
        placeholder={
          'socks5://имя:пароль@сервер:1080\nПо одной в строке: http, https, socks5, vless, vmess, trojan, ss, hysteria2, tuic, anytls.\nПодойдёт и адрес подписки или конфигурация WireGuard.'
        }
        onChange={(next) => {
          setText(next)
          setOutcome(undefined)
        }}
      />
      {!outcome && (
        <p className="net-preview net-state">
          {shown.map((entry, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: lines of text without a state
            <span key={place} className="net-state" data-color={entry.ok ? undefined : 'fail'}>
              {entry.ok
                ? `${entry.name} · ${entry.summary}${entry.needsEngine && !snapshot.engine.found ? ' · нужен движок туннелей' : ''}`
                : entry.error}
            </span>
          ))}
          {preview.length > shown.length && `и ещё ${preview.length - shown.length}`}
        </p>
      )}
      <Row>
        <TextInput label="Название прокси" placeholder="Название (необязательно)" value={name} onChange={setName} />
        <Button
          disabled={busy || (!preview.some(({ ok }) => ok) && 'Сначала вставьте адрес прокси')}
          onClick={() => run(add)}
        >
          {busy ? 'Добавляю…' : 'Добавить'}
        </Button>
      </Row>
      {!snapshot.encrypted && (
        <Notice kind="warn">
          Ключница ОС недоступна: без неё можно сохранить только прокси без пароля. Откройте её и перезапустите
          YeltoCode.
        </Notice>
      )}
      {error && <Notice kind="fail">Не сохранено: {error}</Notice>}
      {outcome && (
        <Notice kind={outcome.failed ? 'warn' : 'done'}>
          <span className="net-lines">{outcome.lines.join('\n')}</span>
        </Notice>
      )}
    </Field>
  )
}

export const Proxies = ({ snapshot }: { snapshot: NetSnapshot }) => (
  <Group title="Прокси">
    <ul className="net-cards">
      {snapshot.proxies.map((proxy) => (
        <ProxyCard key={proxy.id} proxy={proxy} snapshot={snapshot} />
      ))}
    </ul>
    <AddProxies snapshot={snapshot} />
  </Group>
)
