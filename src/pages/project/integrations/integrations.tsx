import { useEffect, useRef, useState } from 'react'
import { Button, Dialog, Field, Picker, Row } from '#pages/kit/ui'
import { setTyped } from '#pages/model/chats'
import { type IntegrationConnection, isCodeHost, type TrackerItem } from '#shared/project/integrations'
import { ConnectForm, NEW_CONNECTION } from './connect-form.tsx'
import { Journal } from './journal.tsx'
import { PullForm, pullPlace } from './pull-form.tsx'
import { TrackerList } from './tracker-list.tsx'
import { useIntegrations } from './use-integrations.ts'
import './integrations.css'

const NONE = { value: '', label: 'Выберите подключение' }

interface IntegrationsProps {
  /** The project folder whose branch can be read. */
  root?: string
  onClose(): void
  /** Takes an issue into the draft of a new task. */
  importItem?(item: TrackerItem): void
}

export function Integrations({ root, onClose, importItem }: IntegrationsProps) {
  const integrations = useIntegrations()
  const { connections, selected, journal, select, busy, message, refresh, run } = integrations
  const [setup, setSetup] = useState<{ renewed?: IntegrationConnection }>()
  const [fields, setFields] = useState(NEW_CONNECTION)
  const [removing, setRemoving] = useState(false)
  const [head, setHead] = useState('')
  const [operationId, setOperationId] = useState(() => crypto.randomUUID())
  const [confirmed, setConfirmed] = useState(false)
  const status = useRef<HTMLParagraphElement>(null)

  useEffect(() => {
    if (message) status.current?.scrollIntoView({ block: 'nearest' })
  }, [message])

  function renew() {
    setOperationId(crypto.randomUUID())
    setConfirmed(false)
  }
  function choose(id: string) {
    select(id)
    setRemoving(false)
    renew()
  }
  function changeHead(next: string) {
    setHead(next)
    renew()
  }
  function renewKey(renewed: IntegrationConnection) {
    setFields({ ...NEW_CONNECTION, ...renewed })
    setSetup({ renewed })
  }
  const remove = ({ id }: IntegrationConnection) =>
    run(async () => {
      await yelto.integrationsRemove(id, true)
      setTyped(pullPlace(id), '')
      choose('')
      await refresh()
    })

  return (
    <Dialog title="Интеграции проектов" width={selected ? 960 : 640} sticky onClose={() => busy || onClose()}>
      {message && (
        <p ref={status} className="integrations-status" role="status">
          {message}
        </p>
      )}
      <fieldset className="integrations-fields" disabled={busy}>
        <p>
          Задачи и ошибки можно перенести в черновик локальной задачи. Создание PR/MR — отдельное внешнее действие;
          push, merge и deploy здесь не выполняются.
        </p>
        {connections.length > 0 && (
          <Field label="Подключение">
            <Picker
              label="Подключение"
              value={selected?.id ?? ''}
              options={[
                NONE,
                ...connections.map(({ id, label, provider, resource }) => ({
                  value: id,
                  label: `${label} · ${provider} · ${resource}`,
                })),
              ]}
              onChange={choose}
            />
          </Field>
        )}
        <Row>
          <Button icon={setup ? undefined : 'plus'} onClick={() => setSetup(setup ? undefined : {})}>
            {setup ? 'Закрыть настройку' : 'Подключить сервис'}
          </Button>
          {selected && <Button onClick={() => renewKey(selected)}>Обновить ключ</Button>}
          {selected && <Button onClick={() => setRemoving(!removing)}>Удалить локальный ключ…</Button>}
        </Row>
        {selected && removing && (
          <Button kind="danger" onClick={() => remove(selected)}>
            {journal.some(({ state }) => state === 'unknown') &&
              'Есть несверенные операции: после удаления их не сверить. '}
            Подтверждаю удаление подключения (токен у провайдера отзывается отдельно)
          </Button>
        )}
        {setup && (
          <ConnectForm
            key={setup.renewed?.id}
            integrations={integrations}
            fields={fields}
            onFields={setFields}
            renewed={setup.renewed}
            onConnected={({ id }) => {
              setSetup(undefined)
              setFields({ ...fields, secret: '' })
              choose(id)
            }}
          />
        )}
        {selected && (
          <div className="integrations-columns">
            <TrackerList
              key={selected.id}
              integrations={integrations}
              connection={selected}
              branch={head}
              onBranch={changeHead}
              onImport={
                importItem &&
                ((item) => {
                  importItem(item)
                  onClose()
                })
              }
            />
            <div className="integrations-column">
              {isCodeHost(selected.provider) && (
                <PullForm
                  key={selected.id}
                  integrations={integrations}
                  connection={selected}
                  root={root}
                  head={head}
                  onHead={changeHead}
                  operation={{ id: operationId, renew, confirmed, confirm: setConfirmed }}
                />
              )}
              <Journal integrations={integrations} />
            </div>
          </div>
        )}
      </fieldset>
    </Dialog>
  )
}
