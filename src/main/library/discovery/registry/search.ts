import { fetchBySystemProxy } from '#main/base/http'
import { configuration, outputOf } from '#main/base/platform'
import type { CatalogItem } from '#shared/library/items'
import { bytesUpTo, platform } from '#shared/platform'
import { registryItems } from './items.ts'
import { fieldsOf } from './rows.ts'

const QUERY = /^[a-z\d._/ -]{2,100}$/i
const PAGES = 3
const PAGE_ROWS = 50
const PAGE_BYTES = 4 * 1024 * 1024
const PAGE_MS = 15_000
const LONGEST_CURSOR = 2000

async function pageOf(search: string, cursor: string) {
  const url = new URL(`${configuration.mcpRegistry}/v0.1/servers`)
  const query = { search, version: 'latest', limit: String(PAGE_ROWS), ...(cursor && { cursor }) }
  url.search = new URLSearchParams(query).toString()
  const response = await fetchBySystemProxy(url.href, {
    headers: { Accept: 'application/json' },
    credentials: 'omit',
    redirect: 'error',
    signal: AbortSignal.timeout(PAGE_MS),
  })
  if (!response.ok) {
    await response.body?.cancel()
    throw new Error('MCP Registry недоступен; список не считается пустым')
  }
  if (!response.body) throw new Error('Пустой ответ MCP Registry')
  const page = await bytesUpTo(response.body, PAGE_BYTES)
  if (!page) throw new Error('Ответ реестра слишком большой')
  const { servers, metadata } = fieldsOf(JSON.parse(page.toString('utf8')))
  if (!Array.isArray(servers) || servers.length > PAGE_ROWS) throw new Error('Некорректный ответ MCP Registry')
  return { rows: servers as unknown[], next: fieldsOf(metadata).nextCursor }
}

/** Without a slash at its end; empty where there is no npm. */
async function npmRegistry(): Promise<string> {
  const npm = configuration.npmRegistry ? null : await platform.locate('npm')
  const { out } = npm ? await outputOf(npm, ['config', 'get', 'registry']) : { out: configuration.npmRegistry }
  return out.match(/^https?:\S+?(?=\/?\s*$)/)?.[0] ?? ''
}

/** Asks the public list of MCP servers; a list that was read only in part is a failure, never a shorter list. */
export async function searchMcpRegistry(query: string): Promise<{ items: CatalogItem[]; note: string }> {
  if (!QUERY.test(query)) {
    throw new Error('Для MCP Registry введите отдельное имя/тему латиницей (2–100 знаков), без ключей и текста проекта')
  }
  const rows: unknown[] = []
  const cursors = new Set<string>()
  let cursor = ''
  for (let page = 0; page < PAGES && (page === 0 || cursor); page++) {
    const { rows: found, next } = await pageOf(query.trim(), cursor)
    rows.push(...found)
    if (next && (typeof next !== 'string' || next.length > LONGEST_CURSOR || cursors.has(next))) {
      throw new Error('Некорректная пагинация MCP Registry')
    }
    cursor = (next as string | undefined) || ''
    cursors.add(cursor)
  }
  const { items, skipped } = registryItems(rows, await npmRegistry())
  const more = cursor && '; показаны первые 150, уточните запрос'
  const note = `MCP Registry: записей ${rows.length}, неподдерживаемых и отклонённых вариантов ${skipped}${more}. Реестр не гарантирует безопасность.`
  return { items, note }
}
