import { Button, Hint, Row } from '#pages/kit/ui'
import type { IntegrationOperation } from '#shared/project/integrations'
import type { Integrations } from './use-integrations.ts'

export function Journal({ integrations: { journal, run, refresh } }: { integrations: Integrations }) {
  const reconcile = ({ id }: IntegrationOperation) =>
    run(async () => {
      const receipt = await yelto.integrationsReconcile(id)
      await refresh()
      return receipt?.message ?? receipt?.state
    })

  return (
    <section className="integrations-column" aria-label="Журнал внешних действий">
      <h3>Журнал внешних действий</h3>
      {journal.map((operation) => {
        const { id, input, state, message, item } = operation
        return (
          <article key={id} className="ui-card integrations-item">
            <h4>
              {input.title} · {state}
            </h4>
            {message && <Hint>{message}</Hint>}
            <Row>
              {item?.url && (
                <Button size="small" onClick={() => void yelto.openExternal(item.url)}>
                  Открыть результат
                </Button>
              )}
              {state === 'unknown' && (
                <Button size="small" onClick={() => reconcile(operation)}>
                  Сверить без повторной публикации
                </Button>
              )}
            </Row>
          </article>
        )
      })}
    </section>
  )
}
