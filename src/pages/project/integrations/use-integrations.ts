import { useEffect, useRef, useState } from 'react'
import { useRunner } from '#pages/kit/ui'
import { messageOf } from '#shared/base'
import type { IntegrationConnection, IntegrationOperation } from '#shared/project/integrations'

/** The connections, what was done through them, and the one action that may run at a time. */
export function useIntegrations() {
  const [connections, setConnections] = useState<readonly IntegrationConnection[]>([])
  const [operations, setOperations] = useState<readonly IntegrationOperation[]>([])
  const [selectedId, select] = useState('')
  const { busy, message, run, tell } = useRunner()
  const closed = useRef(false)

  async function refresh(): Promise<readonly IntegrationConnection[]> {
    const journal = yelto.integrationsOperations().then((found) => closed.current || setOperations(found))
    journal?.catch(() => {}) // the journal that is shown stays
    const found = (await yelto.integrationsList()) ?? []
    if (!closed.current) setConnections(found)
    return found
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the dialog opens
  useEffect(() => {
    closed.current = false
    refresh().then(
      ([first]) => closed.current || select((chosen) => chosen || (first?.id ?? '')),
      (error) => closed.current || tell(messageOf(error)),
    )
    return () => {
      closed.current = true
    }
  }, [])

  const selected = connections.find(({ id }) => id === selectedId)
  const journal = operations.filter(({ connectionId }) => connectionId === selectedId)
  return { connections, selected, journal, select, busy, message, refresh, run }
}

export type Integrations = ReturnType<typeof useIntegrations>
