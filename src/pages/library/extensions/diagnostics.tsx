import { useState } from 'react'
import { askUser, Button, Hint, Toggle } from '#pages/kit/ui'
import type { CardPartProps } from './card-part.ts'

const when = (time: string) => (Number.isNaN(Date.parse(time)) ? time : new Date(time).toLocaleString('ru-RU'))

/** What the extension has told, and the ways back. */
export function Diagnostics({ extension: { manifest, logs, previousVersion }, busy, act }: CardPartProps) {
  const [clearData, setClearData] = useState(false)

  async function uninstall() {
    const name = `Удалить расширение «${manifest.name}»`
    const text = clearData ? `${name} вместе с его данными и подключениями?` : `${name}?`
    if (await askUser({ text, confirm: 'Удалить', danger: true })) act('uninstall', { clearData })
  }

  return (
    <details className="extension-part">
      <summary>Диагностика и удаление</summary>
      {logs.length > 0 && (
        <ol className="extension-log" aria-label="Журнал">
          {logs.map(({ time, message }, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: lines of text without a state
            <li key={place}>
              <time dateTime={time}>{when(time)}</time> {message}
            </li>
          ))}
        </ol>
      )}
      <Hint>Отключение и удаление расширения не отменяют аренду VDS, подписку VPN или серверную автоматизацию.</Hint>
      <Toggle label="Удалить также данные и подключения" checked={clearData} onChange={setClearData} />
      <div className="extension-actions">
        {previousVersion && (
          <Button disabled={busy} onClick={() => act('rollback')}>
            Вернуть v{previousVersion}
          </Button>
        )}
        <Button kind="danger" disabled={busy} onClick={uninstall}>
          Удалить расширение
        </Button>
      </div>
    </details>
  )
}
