import { useEffect, useRef, useState } from 'react'
import type { IntegrationConnection, IntegrationOperation } from '#shared/integrations'
import { messageOf } from '#shared/unknown'

/** The connections, what was done through them, and the one action that may run at a time. */
export function useIntegrations() {
  const [connections, setConnections] = useState<readonly IntegrationConnection[]>([])
  const [operations, setOperations] = useState<readonly IntegrationOperation[]>([])
  const [selectedId, select] = useState('')
  const [busy, setBusy] = useState(false)
  const [message, setMessage] = useState('')
  const running = useRef(false)
  const closed = useRef(false)

  async function refresh(): Promise<readonly IntegrationConnection[]> {
    const journal = yelto.integrationsOperations?.().then((found) => closed.current || setOperations(found))
    journal?.catch(() => {}) // the journal that is shown stays
    const found = (await yelto.integrationsList?.()) ?? []
    if (!closed.current) setConnections(found)
    return found
  }

  /** Ignored while another one runs. Its answer, if any, is told to the user. */
  async function run(action: () => Promise<unknown>) {
    if (running.current) return
    running.current = true
    setBusy(true)
    setMessage('')
    try {
      const told = await action()
      if (typeof told === 'string') setMessage(told)
    } catch (error) {
      setMessage(messageOf(error))
    }
    running.current = false
    setBusy(false)
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the dialog opens
  useEffect(() => {
    closed.current = false
    refresh().then(
      ([first]) => closed.current || select((chosen) => chosen || (first?.id ?? '')),
      (error) => closed.current || setMessage(messageOf(error)),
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
