import { gzipSync } from 'node:zlib'
import { Header } from 'tar'

export interface ArchiveEntry {
  path: string
  text?: string
  type?: 'File' | 'Directory' | 'SymbolicLink' | 'Link'
  linkpath?: string
}

/** An archive with exactly these entries, also such as no well-meaning program writes. */
export function archiveOf(entries: readonly ArchiveEntry[]): Buffer {
  const blocks = entries.flatMap(({ path, text = '', type = 'File', linkpath }) => {
    const body = Buffer.from(text)
    const header = Buffer.alloc(512)
    new Header({ path, type, linkpath, size: body.length, mode: 0o644 }).encode(header)
    return [header, body, Buffer.alloc((512 - (body.length % 512)) % 512)]
  })
  return gzipSync(Buffer.concat([...blocks, Buffer.alloc(1024)]))
}
