import { randomUUID } from 'node:crypto'
import { isRecord, textOrEmpty } from '#shared/base'
import { beginning } from '../manager/questions.ts'
import { authorizeExtension, extensionRequest } from '../network/index.ts'
import { networkRule } from '../packages/index.ts'
import { requireGrant } from './access.ts'
import { isKey, keyArgument } from './arguments.ts'
import type { ApiCall, ApiParts } from './parts.ts'

const SIGN_IN_MS = 180_000
const REQUEST_MS = { least: 1000, usual: 30_000, most: 120_000 }
const BODY_LENGTH = 4000

/** Methods that change nothing, so the user is not asked. */
const HARMLESS = ['GET', 'HEAD']

function limitOf(timeoutMs: unknown): number {
  const wanted = typeof timeoutMs === 'number' && timeoutMs > 0 ? timeoutMs : REQUEST_MS.usual
  return Math.min(REQUEST_MS.most, Math.max(REQUEST_MS.least, wanted))
}

export function createRequestMethods(parts: ApiParts) {
  const { requests, connections, askFor, openAddress, changed, offersChanged } = parts

  async function confirmChange({ record, caller }: ApiCall, method: string, url: URL, body: string) {
    const { id } = caller
    if (requests.confirming.has(id)) throw new Error('Дождитесь завершения предыдущего действия')
    requests.confirming.add(id)
    const detail = [
      // What follows the path may hold a key.
      `${method} ${beginning(url.href, url.origin.length + url.pathname.length)}`,
      beginning(body, BODY_LENGTH),
      '',
      'Действие может изменить данные или создать платную услугу.',
    ].join('\n')
    const isAllowed = await askFor(id, `${record.manifest.name}: отправить запрос?`, detail).finally(() =>
      requests.confirming.delete(id),
    )
    if (!isAllowed) throw new Error('Отменено')
  }

  return {
    async request(call: ApiCall, given: unknown) {
      const { caller, record, assertOwner } = call
      const { id } = caller
      if (!isRecord(given)) throw new Error('Неверный запрос')
      const method = (textOrEmpty(given.method) || 'GET').toUpperCase()
      const url = new URL(textOrEmpty(given.url))
      networkRule(record.manifest, url, method)
      if (!HARMLESS.includes(method)) await confirmChange(call, method, url, textOrEmpty(given.body))
      assertOwner()

      const streamId = given.streamId ?? undefined
      const requestId = streamId === undefined ? randomUUID() : textOrEmpty(streamId)
      if (!isKey(requestId) || requests.has(id, requestId)) throw new Error('Повторяющийся или неверный ID запроса')
      const open = requests.begin(id, requestId, limitOf(given.timeoutMs))
      try {
        const { credentialId } = given
        if (credentialId) requireGrant(record, 'credentials')
        const credential = credentialId ? await connections.credential(id, textOrEmpty(credentialId)) : undefined
        const sendChunk = (text: string) => {
          assertOwner()
          if (!caller.isGone()) caller.sendChunk({ id: requestId, text })
        }
        const chunk = streamId === undefined ? undefined : sendChunk
        const answer = await extensionRequest(record.manifest, given, open.signal, credential, chunk)
        assertOwner()
        return answer
      } finally {
        open.close()
      }
    },

    async signIn({ caller: { id }, record: { manifest }, assertOwner }: ApiCall, given: unknown) {
      if (!isRecord(given)) throw new Error('Вход отменён')
      // The address as it will open: the text may hold line breaks and the like, which make it look like another one.
      const { href } = new URL(textOrEmpty(given.authorizationUrl))
      if (!(await askFor(id, `${manifest.name}: войти в сервис?`, href))) throw new Error('Вход отменён')
      assertOwner()
      const open = requests.begin(id, `auth-${randomUUID()}`, SIGN_IN_MS)
      try {
        const { origin, secret } = await authorizeExtension(manifest, given, open.signal, openAddress)
        assertOwner()
        const key = keyArgument(given.id)
        await connections.save(id, key, { origin, header: 'Authorization', secret })
        changed()
        offersChanged()
        return { id: key, origin }
      } finally {
        open.close()
      }
    },
  }
}
