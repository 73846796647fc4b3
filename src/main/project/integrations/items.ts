import { objectOrEmpty, text, textOrEmpty } from '#shared/base'
import type { TrackerItem } from '#shared/project/integrations'

const LIMITS = { title: 500, body: 50_000, state: 100 }
const MAX_DEPTH = 12
const MAX_CHILDREN = 500

export type Row = Readonly<Record<string, unknown>>

/** What lies on a path of members; nothing where one is missing. */
export const at = (value: unknown, ...path: string[]): unknown =>
  path.reduce((inner, name) => objectOrEmpty(inner)[name], value)

/** Only an address that can be opened without a login in it. */
function safeAddress(value: unknown): string {
  const address = URL.canParse(textOrEmpty(value)) ? new URL(textOrEmpty(value)) : undefined
  return address?.protocol === 'https:' && !address.username && !address.password ? address.href : ''
}

export function toItem(kind: TrackerItem['kind'], row: Record<'id' | 'title' | 'body' | 'state' | 'url', unknown>) {
  const cut = (name: keyof typeof LIMITS) => textOrEmpty(row[name]).slice(0, LIMITS[name])
  return {
    id: text(row.id),
    title: cut('title'),
    body: cut('body'),
    url: safeAddress(row.url),
    state: cut('state'),
    kind,
  } satisfies TrackerItem
}

/** The plain text of an Atlassian document. */
export function docText(node: unknown, depth = 0): string {
  if (typeof node === 'string') return node.slice(0, LIMITS.body)
  if (depth > MAX_DEPTH) return ''
  const { text: own, content } = objectOrEmpty(node)
  if (typeof own === 'string' && own) return own
  const children = Array.isArray(content) ? content.slice(0, MAX_CHILDREN) : []
  return children.map((child) => docText(child, depth + 1)).join('\n')
}
