import { lazyView } from '#pages/kit/ui'
import { startScript, useCompanion, useTellumToken } from './service/companion.ts'

const QueuePanel = lazyView(async () => (await import('./queue-panel.tsx')).QueuePanel)

/** There only for users of the service that keeps the queue: they have its companion extension, and with it a token. */
export function AgentQueue() {
  const folder = useCompanion()
  const token = useTellumToken(folder)
  if (!folder || !token) return null
  return <QueuePanel token={token} startScript={startScript(folder)} />
}
