// GitHub and GitLab: issues, checks, and pull requests that can be opened.

import { messageOf, objectOrEmpty, text, textOrEmpty } from '#shared/base'
import type {
  IntegrationConnection,
  PullRequest,
  TrackerItem,
  TrackerKind,
  TrackerPage,
} from '#shared/project/integrations'
import { at, type Row, toItem } from './items.ts'
import { type Answer, ProviderError, type Request } from './request.ts'

const PAGE_NUMBER = /^[1-9]\d{0,5}$/
const COMMIT = /^(?:[\da-f]{40}|[\da-f]{64})$/i
/** GitHub lists pull requests among the issues: whole pages may hold nothing else. */
const MOST_PAGES = 5
const REASON_LENGTH = 200
const ITEM_KINDS = { issues: 'issue', pulls: 'pull', checks: 'check' } as const

/** Nothing was sent that could have opened a request. */
export class NoEffectError extends Error {}

interface Host {
  name: string
  repository(resource: string): string
  listPath(kind: TrackerKind, ref: string): string
  rowsOf(value: unknown, kind: TrackerKind): unknown
  nextOf(headers: Headers, page: number): string | undefined
  branchPath(head: string): string
  headOf(value: unknown): unknown
  /** All requests for the two branches, also closed ones. */
  pullsPath(resource: string, head: string, base: string): string
  pull(input: PullRequest, body: string): [path: string, body: object]
  bodyOf(row: Row): unknown
}

const encode = encodeURIComponent

const github: Host = {
  name: 'GitHub',
  repository: (resource) => `repos/${resource.split('/').map(encode).join('/')}`,
  listPath: (kind, ref) => (kind === 'checks' ? `commits/${encode(ref)}/check-runs?` : `${kind}?state=open&`),
  rowsOf: (value, kind) => (kind === 'checks' ? objectOrEmpty(value).check_runs : value),
  nextOf: (headers, page) => (/rel="next"/.test(headers.get('link') ?? '') ? String(page + 1) : undefined),
  branchPath: (head) => `git/ref/heads/${encode(head)}`,
  headOf: (value) => at(value, 'object', 'sha'),
  pullsPath: (resource, head, base) =>
    `pulls?state=all&head=${encode(`${resource.split('/')[0]}:${head}`)}&base=${encode(base)}&per_page=100`,
  pull: ({ title, head, base, draft }, body) => ['pulls', { title, body, head, base, draft }],
  bodyOf: ({ body }) => body,
}

const gitlab: Host = {
  name: 'GitLab',
  repository: (resource) => `projects/${encode(resource)}`,
  listPath(kind, ref) {
    if (kind === 'checks') return `pipelines?${COMMIT.test(ref) ? 'sha' : 'ref'}=${encode(ref)}&`
    return `${kind === 'pulls' ? 'merge_requests' : 'issues'}?state=opened&`
  },
  rowsOf: (value) => value,
  nextOf: (headers) => headers.get('x-next-page') || undefined,
  branchPath: (head) => `repository/branches/${encode(head)}`,
  headOf: (value) => at(value, 'commit', 'id'),
  pullsPath: (_resource, head, base) =>
    `merge_requests?state=all&source_branch=${encode(head)}&target_branch=${encode(base)}&per_page=100`,
  pull: ({ title, head, base, draft }, description) => [
    'merge_requests',
    {
      title: draft ? `Draft: ${title}` : title,
      description,
      source_branch: head,
      target_branch: base,
      remove_source_branch: false,
    },
  ],
  bodyOf: ({ description }) => description,
}

const HOSTS = { github, gitlab }

function itemOf(row: Row, kind: TrackerKind): TrackerItem {
  const { number, iid, id, title, name, body, description, conclusion, status, state } = row
  return toItem(ITEM_KINDS[kind], {
    id: number ?? iid ?? id,
    title: title ?? name ?? `Pipeline ${text(id)}`,
    body: body ?? description ?? at(row, 'output', 'summary'),
    state: conclusion ?? status ?? state,
    url: row.html_url ?? row.web_url ?? row.details_url,
  })
}

const markerOf = ({ id }: PullRequest) => `<!-- yeltocode-operation:${id} -->`

export function createCodeHost(request: Request, { provider, resource }: IntegrationConnection) {
  const host = HOSTS[provider as keyof typeof HOSTS]
  const repository = host.repository(resource)
  const ask = (path: string, body?: object): Promise<Answer> => request(`${repository}/${path}`, body)

  async function readPage(kind: TrackerKind, page: number, ref: string): Promise<TrackerPage> {
    const { value, headers } = await ask(`${host.listPath(kind, ref)}per_page=50&page=${page}`)
    const rows = host.rowsOf(value, kind)
    if (!Array.isArray(rows)) throw new ProviderError(`Некорректный список ${host.name}`)
    const wanted = rows.map(objectOrEmpty).filter((row) => kind !== 'issues' || !row.pull_request)
    return { items: wanted.map((row) => itemOf(row, kind)), next: host.nextOf(headers, page) }
  }

  return {
    probe: () => request(repository),

    async list(kind: TrackerKind, cursor = '1', ref = ''): Promise<TrackerPage> {
      if (!PAGE_NUMBER.test(cursor)) throw new Error('Некорректная страница')
      let found = await readPage(kind, Number(cursor), ref)
      for (let pages = 1; kind === 'issues' && found.items.length === 0 && found.next && pages < MOST_PAGES; pages++)
        found = await readPage(kind, Number(found.next), ref)
      const { items, next } = found
      return next ? { items, next } : { items }
    },

    async createPull(input: PullRequest): Promise<TrackerItem> {
      const pushed = await ask(host.branchPath(input.head)).catch((error) => {
        const reason = messageOf(error).slice(0, REASON_LENGTH)
        throw new NoEffectError(`Не удалось прочитать удалённую ветку: ${reason} PR/MR не создавался.`)
      })
      if (host.headOf(pushed.value) !== input.expectedHead)
        throw new NoEffectError('Удалённая ветка отличается от подтверждённого коммита. Push здесь не выполняется.')
      const { value } = await ask(...host.pull(input, `${input.body}\n\n${markerOf(input)}`))
      const item = itemOf(objectOrEmpty(value), 'pulls')
      if (!/^\d+$/.test(item.id) || !item.url) throw new ProviderError('Неизвестный ответ создания PR/MR')
      return item
    },

    /** By reading alone. Nothing: it was not found, which does not prove that it is absent. */
    async reconcile(input: PullRequest): Promise<TrackerItem | 'absent' | undefined> {
      const { value: rows } = await ask(host.pullsPath(resource, input.head, input.base))
      if (!Array.isArray(rows)) throw new ProviderError('Некорректный ответ сверки')
      const marked = rows.map(objectOrEmpty).filter((row) => textOrEmpty(host.bodyOf(row)).includes(markerOf(input)))
      if (marked.length > 1) throw new Error('Найдено несколько результатов. Требуется ручная сверка.')
      if (marked[0]) return itemOf(marked[0], 'pulls')
      return rows.length === 0 ? 'absent' : undefined
    },
  }
}
