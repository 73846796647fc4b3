import { useCallback, useEffect, useState } from 'react'
import {
  Button,
  FIRST_CLICK_ONLY,
  Hint,
  IconButton,
  Row,
  TextArea,
  TextEntry,
  useLoad,
  useTellWhenGone,
} from '#pages/kit/ui'
import {
  type EnvChange,
  type HostedApp,
  type HostingServer,
  inDoubleQuotes,
  isBuiltIntoPages,
  withoutRemark,
} from '#shared/online/hosting'
import { errText } from './format.ts'
import { Failure, Log } from './parts.tsx'
import type { Run } from './use-hosting.ts'

const LOG_LINES = 300
const VARIABLE = /^\s*(?:export\s+)?([A-Za-z_]\w*)\s*=(.*)$/s
/**
 * The end of a line, and then a comment or the next variable. The last line of a private key, or of a file that was encoded,
 * looks like one too: "MIIE=".
 */
const NEXT = [
  String.raw`\n(?=\s*(?:#|(?:export\s+)?[A-Za-z_]\w*\s*=))(?!(?:(?!-----BEGIN).)*-----END)`,
  String.raw`(?!(?<=\n[A-Za-z\d+/]{60,80}\n)\w+==?\s*(?:\n|$))`,
].join('')
/** A variable whose value stands in quotes, with whatever lines, or what comes before the next one. */
const PIECE = new RegExp(
  String.raw`\s*(?:export\s+)?[A-Za-z_]\w*\s*=[ \t]*(?:"(?:[^"\\]|\\.)*"|'[^']*')[ \t]*(?:#[^\n]*)?(?=\n|$)|.+?(?=${NEXT}|$)`,
  'gs',
)
const QUOTED = /^(?:"((?:[^"\\]|\\.)*)"|'([^']*)')$/s

/** A line of a `.env` file may have its whole value in quotes, which the app would get as part of it. */
function withoutQuotes(value: string): string {
  const [, double, single] = QUOTED.exec(value) ?? []
  return double === undefined ? (single ?? value) : inDoubleQuotes(double)
}

/** What a piece of a `.env` file sets, where a value may have several lines; nothing when it is no such text. */
function variablesIn(text: string): Record<string, string> | undefined {
  const set: Record<string, string> = {}
  for (const piece of text.match(PIECE) ?? []) {
    if (/^\s*(?:#|$)/.test(piece)) continue
    const [, name, value = ''] = VARIABLE.exec(piece) ?? []
    if (!name) return undefined
    set[name] = withoutQuotes(withoutRemark(value))
  }
  return Object.keys(set).length > 0 ? set : undefined
}

export interface PanelProps {
  server: HostingServer
  app: HostedApp
  busy: Readonly<Record<string, boolean>>
  run: Run
}

export function LogsPanel({ server, app }: PanelProps) {
  const ask = useCallback(() => yelto.hostingLogs(server.id, app.name, LOG_LINES), [server.id, app.name])
  const { value, error, reload } = useLoad(ask)
  const text = value === undefined ? 'Загружаю…' : value.trim() || 'Журнал пуст'
  return (
    <div className="hosting-panel">
      <Log lines={[error ? errText(error) : text]} />
      <Button icon="refresh" onClick={reload}>
        Обновить
      </Button>
    </div>
  )
}

/** When the app runs with a change. */
function whenTaken({ kind, state }: HostedApp): string {
  if (kind === 'static') {
    return 'Сайт возьмёт изменения при следующей публикации. Что попадёт на его страницы, прочтёт каждый посетитель.'
  }
  if (state === 'stopped') return 'Приложение возьмёт изменения, когда вы его запустите.'
  return 'После изменения приложение перезапускается.'
}

/** Of an app with a server, whose pages were built with them. */
function OnPages({ names }: { names: readonly string[] }) {
  if (names.length === 0) return null
  return (
    <Hint>
      Значения {names.join(', ')} стоят на страницах: их прочтёт каждый посетитель, а изменятся они там только после
      новой публикации.
    </Hint>
  )
}

export function EnvPanel({ server, app }: PanelProps) {
  const [names, setNames] = useState<readonly string[]>()
  /** Also those that were deleted since the panel was opened. */
  const [onPages, setOnPages] = useState<readonly string[]>([])
  const [line, setLine] = useState('')
  const [saving, setSaving] = useState(false)
  const [error, setError] = useState('')
  const tellWhenGone = useTellWhenGone()

  /** Whether it was done. */
  const send = useCallback(
    async (change?: EnvChange): Promise<boolean> => {
      setSaving(change !== undefined)
      setError('')
      try {
        const now = await yelto.hostingEnv(server.id, app.name, change)
        setNames(now)
        setOnPages((known) => [...new Set([...known, ...now.filter(isBuiltIntoPages)])])
        return true
      } catch (failure) {
        setError(errText(failure))
        if (change) tellWhenGone(`Переменные приложения ${app.name}: ${errText(failure)}`)
        // It may be saved all the same, and the app has crashed with it.
        if (change) await yelto.hostingEnv(server.id, app.name).then(setNames, () => {})
        return false
      } finally {
        setSaving(false)
      }
    },
    [server.id, app.name, tellWhenGone],
  )
  useEffect(() => void send(), [send])

  async function save() {
    if (saving) return
    const set = variablesIn(line)
    if (!set) return setError('Формат: ИМЯ=значение')
    const isSaved = await send({ set })
    // The app restarts for a while, in which the user may have typed the next one.
    if (isSaved) setLine((now) => (now === line ? '' : now))
  }

  return (
    <div className="hosting-panel">
      <Hint>Значения хранятся только на сервере и здесь не показываются. {whenTaken(app)}</Hint>
      {app.kind !== 'static' && <OnPages names={onPages} />}
      <div className="hosting-chips">
        {names?.map((name) => (
          <span key={name} className="hosting-chip">
            {name}
            <IconButton
              icon="close"
              size={12}
              label={`Удалить переменную ${name}`}
              disabled={saving}
              onClick={() => void send({ unset: [name] })}
            />
          </span>
        ))}
        {names?.length === 0 && 'Переменных нет'}
      </div>
      <Row>
        {/* In a field of one line the browser joins what is pasted: "A=1 B=2" would be the value of A. */}
        <TextArea
          label="Новая переменная"
          placeholder="BOT_TOKEN=123456:abc"
          rows={1}
          value={line}
          onChange={setLine}
          onEnter={save}
        />
        <Button disabled={saving || (!line.trim() && 'Сначала заполните поле')} onClick={save}>
          Сохранить
        </Button>
      </Row>
      <Failure>{error}</Failure>
    </div>
  )
}

export function DomainsPanel({ server, app, busy, run }: PanelProps) {
  const [domain, setDomain] = useState('')
  const [armed, setArmed] = useState('')
  const key = `${server.id}:${app.name}:domain`

  async function bind() {
    // What the user still has to do for it.
    const add = async () => (await yelto.hostingDomain(server.id, app.name, 'add', domain)).notice
    const isBound = await run(key, add, 'Домен привязан')
    if (isBound) setDomain((now) => (now === domain ? '' : now))
  }
  function unbind(bound: string) {
    setArmed('')
    void run(key, () => yelto.hostingDomain(server.id, app.name, 'remove', bound), 'Домен отвязан')
  }

  return (
    <div className="hosting-panel">
      <Hint>
        Свой домен: в DNS у регистратора добавьте A-запись на {server.host}, затем впишите домен сюда. Сертификат HTTPS
        выпустится сам.
      </Hint>
      <div className="hosting-chips" {...FIRST_CLICK_ONLY}>
        {app.domains.map((bound) =>
          armed === bound ? (
            <Button key={bound} kind="danger" size="small" autoFocus onClick={() => unbind(bound)}>
              {`Отвязать ${bound}?`}
            </Button>
          ) : (
            <span key={bound} className="hosting-chip">
              {bound}
              <IconButton icon="close" size={12} label={`Отвязать домен ${bound}`} onClick={() => setArmed(bound)} />
            </span>
          ),
        )}
      </div>
      <Row>
        <TextEntry
          label="Домен"
          placeholder="shop.example.com"
          value={domain}
          onChange={(text) => setDomain(text.trim())}
          action="Привязать"
          busy={busy[key]}
          onSubmit={bind}
        />
      </Row>
    </div>
  )
}
