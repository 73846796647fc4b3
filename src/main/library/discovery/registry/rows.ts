// What the public list of MCP servers answers, read without trust.

import { isRecord, listOrEmpty } from '#shared/base'

/** The key under which the list states what it knows of an entry itself. */
const OFFICIAL = 'io.modelcontextprotocol.registry/official'
const TEXT = 500
const CONTROL = /[\0-\x1f]/

export type Fields = Record<string, unknown>

export const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {})
/** Anything that is no short text of one line counts as empty. */
export const lineOf = (value: unknown, longest = TEXT): string =>
  typeof value === 'string' && value.length <= longest && !CONTROL.test(value) ? value : ''

/** A plain HTTPS address in its usual form, or nothing. */
export function addressOf(value: unknown): string | undefined {
  const text = lineOf(value, 2000)
  if (!text || /[{}]/.test(text) || !URL.canParse(text)) return
  const url = new URL(text)
  if (url.protocol === 'https:' && !url.username && !url.password && !url.hash) return url.href
}

export interface ServerRow {
  name: string
  version: string
  description: string
  title: string
  updatedAt: string
  repository: unknown
  remotes: unknown[]
  packages: unknown[]
}

const NAME = /^[a-z\d.-]+\/[\w.-]+$/i

/** Nothing for an entry that is no longer in force, or not named as it must be. */
export function serverRow(row: unknown): ServerRow | undefined {
  const { server, _meta } = fieldsOf(row)
  const official = fieldsOf(fieldsOf(_meta)[OFFICIAL])
  const { repository, remotes, packages, ...texts } = fieldsOf(server)
  const name = lineOf(texts.name, 200)
  const version = lineOf(texts.version, 100)
  const description = lineOf(texts.description, 2000)
  if (official.status !== 'active' || official.isLatest !== true) return
  if (!NAME.test(name) || !version || !description) return
  return {
    name,
    version,
    description,
    title: lineOf(texts.title, 100),
    updatedAt: lineOf(official.updatedAt),
    repository: fieldsOf(repository).url,
    remotes: listOrEmpty(remotes),
    packages: listOrEmpty(packages),
  }
}
