import { fetchBySystemProxy, networkReason } from '#main/base/http'
import { objectOrEmpty, parsedOrNothing, text, textOnly } from '#shared/base'
import type { CommunityAttachment } from '#shared/online/community'
import { bytesUpTo } from '#shared/platform'
import type { RtClient } from './client.ts'

const LARGEST = 10 * 1024 * 1024
const LONGEST_NAME = 120
const LONGEST_ANSWER = 64 * 1024
const TIMEOUT_MS = 60_000
const MIME = /^[\w.+-]+\/[\w.+-]+$/

/** Half an emoji cannot stand in an address. */
const shortName = (name: string) => name.slice(0, LONGEST_NAME).toWellFormed()

/** Hands a file to the service. Rejects with the reason. */
export async function upload(client: Pick<RtClient, 'currentPass'>, input: unknown): Promise<CommunityAttachment> {
  const { name, mime, data } = objectOrEmpty(input)
  let pass = await client.currentPass()
  const send = () => {
    if (!pass) throw new Error('Войдите в аккаунт')
    if (!(data instanceof Uint8Array) || data.length > LARGEST) throw new Error('Файл больше 10 МБ')
    const address = `${pass.http}/v1/upload?name=${encodeURIComponent(shortName(text(name)))}`
    const headers = {
      authorization: `Bearer ${pass.token}`,
      'content-type': MIME.test(text(mime)) ? text(mime) : 'application/octet-stream',
    }
    const body = data as Uint8Array<ArrayBuffer>
    const signal = AbortSignal.timeout(TIMEOUT_MS)
    return fetchBySystemProxy(address, { method: 'PUT', headers, body, redirect: 'error', signal }).catch((error) => {
      throw new Error(`Загрузка не удалась (${networkReason(error)})`)
    })
  }
  let response = await send()
  if (response.status === 401) {
    // The pass of a long connection may have run out.
    await response.body?.cancel()
    pass = await client.currentPass(pass)
    response = await send()
  }
  const answer = objectOrEmpty(
    parsedOrNothing(String(await bytesUpTo(response.body, LONGEST_ANSWER).catch(() => undefined))),
  )
  if (!response.ok || !answer.id) {
    throw new Error(textOnly(answer.error) ?? `Загрузка не удалась (${response.status})`)
  }
  return answer as unknown as CommunityAttachment
}
