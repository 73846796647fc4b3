import { constants, open } from 'node:fs/promises'
import { basename } from 'node:path'
import { isNetworkPath, LOCAL_FILE_MOST_BYTES, LOCAL_FILES } from '#shared/base'
import { type PageAnswer, type PageRequest, typeOf } from './origin.ts'

/** A player asks for the next part when it needs it. Keystrokes share the pipe, and wait while a part passes. */
const PART_BYTES = 512 * 1024

/**
 * Pages of a secure origin may not show `file:` addresses, so they name files below a path of their own. Scripts
 * cannot read them this way, and no document of the user's gets to run as if it were ours.
 */
const mayShow = ({ kind, navigation }: PageRequest, type: string) =>
  kind === 'Image' || kind === 'Media' || (kind === 'Document' && !navigation && type === 'application/pdf')

/** `route`: the decoded path of the address. */
export async function answerLocalFile(route: string, request: PageRequest): Promise<PageAnswer | undefined> {
  const path = route.slice(LOCAL_FILES.length).replace(/^\/(?=[a-z]:\/)/i, '')
  const type = typeOf(path)
  if (isNetworkPath(path) || !mayShow(request, type)) return
  // Opening a FIFO would wait for its writer, in one of the four threads that do all file work of the process.
  const file = await open(path, constants.O_RDONLY | constants.O_NONBLOCK).catch(() => undefined)
  if (!file) return
  try {
    const stat = await file.stat()
    if (!stat.isFile()) return
    const range = /^bytes=(\d+)-(\d*)$/.exec(request.headers.Range ?? '')
    if (!range && stat.size > LOCAL_FILE_MOST_BYTES) return
    const first = range ? Number(range[1]) : 0
    const last = range
      ? Math.min(Number(range[2] || Number.POSITIVE_INFINITY), first + PART_BYTES - 1, stat.size - 1)
      : stat.size - 1
    const body = Buffer.alloc(Math.max(0, last - first + 1))
    const { bytesRead } = await file.read(body, 0, body.length, first)
    return {
      type,
      body: body.subarray(0, bytesRead),
      ...(range && { status: 206, headers: { 'content-range': `bytes ${first}-${last}/${stat.size}` } }),
    }
  } catch (error) {
    console.error(`[desktop] ${basename(path)}:`, (error as Error).message)
  } finally {
    await file.close()
  }
}
