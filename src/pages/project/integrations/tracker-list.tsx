import { useState } from 'react'
import { Button, Field, Hint, Picker, Row, TextInput } from '#pages/kit/ui'
import {
  type IntegrationConnection,
  isCodeHost,
  type TrackerItem,
  type TrackerKind,
  type TrackerPage,
} from '#shared/project/integrations'
import type { Integrations } from './use-integrations.ts'

const KINDS: readonly { value: TrackerKind; label: string }[] = [
  { value: 'issues', label: 'Задачи / ошибки' },
  { value: 'pulls', label: 'PR / MR' },
  { value: 'checks', label: 'CI-проверки' },
]

interface TrackerListProps {
  integrations: Integrations
  connection: IntegrationConnection
  /** The branch or commit whose checks are shown, and the head of a new pull request. */
  branch: string
  onBranch(branch: string): void
  onImport?(item: TrackerItem): void
}

export function TrackerList({ integrations, connection, branch, onBranch, onImport }: TrackerListProps) {
  const { run } = integrations
  const [kind, setKind] = useState<TrackerKind>('issues')
  const [loaded, setLoaded] = useState<{ page: TrackerPage; branch: string }>()
  // The checks of one branch never stand below the name of another, which also the form beside the list sets.
  const page = kind === 'checks' && loaded?.branch !== branch ? undefined : loaded?.page
  const kinds = isCodeHost(connection.provider) ? KINDS : KINDS.slice(0, 1)

  const load = (cursor?: string) =>
    run(async () => setLoaded({ page: await yelto.integrationsItems(connection.id, kind, cursor, branch), branch }))

  return (
    <section className="integrations-column" aria-label={connection.label}>
      <h3>{connection.label}</h3>
      <Hint>
        {connection.baseUrl} · {connection.resource}
      </Hint>
      <Field label="Что показать">
        <Row>
          <Picker
            label="Что показать"
            value={kind}
            options={kinds}
            onChange={(next) => {
              setKind(next)
              setLoaded(undefined)
            }}
          />
          <Button onClick={() => load()}>Загрузить</Button>
        </Row>
      </Field>
      {kind === 'checks' && (
        <Field label="Ветка или SHA">
          <TextInput label="Ветка или SHA" value={branch} onChange={onBranch} />
        </Field>
      )}
      {page?.items.length === 0 && <Hint>В этом списке ничего нет.</Hint>}
      {page?.items.map((item) => (
        <article key={item.id} className="ui-card integrations-item">
          <h4>{item.title}</h4>
          <Hint>
            {item.id} · {item.state}
          </Hint>
          <details>
            <summary>Описание</summary>
            <pre>{item.body || 'Нет описания'}</pre>
          </details>
          <Row>
            {item.url && (
              <Button size="small" onClick={() => void yelto.openExternal(item.url)}>
                Открыть у провайдера
              </Button>
            )}
            {onImport && item.kind === 'issue' && (
              <Button size="small" onClick={() => onImport(item)}>
                В черновик новой задачи
              </Button>
            )}
          </Row>
        </article>
      ))}
      {page?.next && <Button onClick={() => load(page.next)}>Следующая страница</Button>}
    </section>
  )
}
