import {
  type IntegrationConnection,
  isCodeHost,
  type PullRequest,
  type TrackerKind,
} from '#shared/project/integrations'
import { createCodeHost, NoEffectError } from './code-hosts.ts'
import { createRequest, type Transport } from './request.ts'
import { TRACKERS } from './trackers.ts'

const CURSOR = 1000
const REF = 200

const CONTROL = /[\0-\x1f]/

/** Speaks with one connected tracker or code host. It never pushes, merges or deploys. */
export function createProviderClient(connection: IntegrationConnection, secret: string, transport?: Transport) {
  const request = createRequest(connection, secret, transport)
  const host = isCodeHost(connection.provider) ? createCodeHost(request, connection) : undefined
  const tracker = TRACKERS[connection.provider as keyof typeof TRACKERS]

  return {
    async probe(): Promise<void> {
      await (host ? host.probe() : tracker.probe(request, connection))
    },

    async list(kind: TrackerKind, cursor?: string, ref = '') {
      if (cursor && (cursor.length > CURSOR || CONTROL.test(cursor))) throw new Error('Некорректная страница')
      if (!host) {
        if (kind !== 'issues') throw new Error('PR и CI доступны в GitHub/GitLab')
        return tracker.issues(request, connection, cursor)
      }
      if (kind === 'checks' && (!ref || ref.length > REF || CONTROL.test(ref)))
        throw new Error('Укажите ветку или коммит для CI')
      return host.list(kind, cursor, ref)
    },

    async createPull(input: PullRequest) {
      if (!host) throw new NoEffectError('Выберите GitHub или GitLab')
      return host.createPull(input)
    },

    async reconcile(input: PullRequest) {
      if (!host) throw new Error('Не PR-провайдер')
      return host.reconcile(input)
    },
  }
}
