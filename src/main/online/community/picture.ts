import { fetchBySystemProxy } from '#main/base/http'
import { bytesUpTo } from '#shared/platform'
import type { RtClient } from './client.ts'

const LARGEST = 10 * 1024 * 1024
const TIMEOUT_MS = 60_000

/**
 * The picture of a message; null for what is none. Pages may load nothing from elsewhere, so that whatever strangers
 * write leads to no other address.
 */
export async function readPicture({ http }: Pick<RtClient, 'http'>, id: string): Promise<Uint8Array | null> {
  if (!http) return null
  const address = `${http}/v1/files/${encodeURIComponent(id)}`
  const response = await fetchBySystemProxy(address, { signal: AbortSignal.timeout(TIMEOUT_MS) })
  if (response.ok && response.headers.get('content-type')?.startsWith('image/')) {
    return (await bytesUpTo(response.body, LARGEST)) ?? null
  }
  await response.body?.cancel()
  return null
}
