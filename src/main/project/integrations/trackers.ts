// The providers that have only issues.

import { objectOrEmpty, textOrEmpty } from '#shared/base'
import type { IntegrationConnection, TrackerItem, TrackerPage } from '#shared/project/integrations'
import { at, docText, toItem } from './items.ts'
import { ProviderError, type Request } from './request.ts'

const PAGE = 50
const CURSOR = 1000
const KEY = 80

const LINEAR_ISSUES =
  'query($team: String!, $after: String) { issues(first: 50, after: $after, filter: {team: {key: {eq: $team}}}) { nodes { id identifier title description url state { name } } pageInfo { hasNextPage endCursor } } }'

interface Tracker {
  probe(request: Request, connection: IntegrationConnection): Promise<unknown>
  issues(request: Request, connection: IntegrationConnection, cursor?: string): Promise<TrackerPage>
}

function page(rows: unknown, provider: string, toRow: (row: unknown) => TrackerItem, next: unknown): TrackerPage {
  if (!Array.isArray(rows)) throw new ProviderError(`Некорректный список ${provider}`)
  const cursor = textOrEmpty(next).slice(0, CURSOR)
  return { items: rows.map(toRow), ...(cursor && { next: cursor }) }
}

const jira: Tracker = {
  probe: (request, { resource }) => request(`rest/api/3/project/${encodeURIComponent(resource)}`),

  async issues(request, { baseUrl, resource }, cursor) {
    const query = new URLSearchParams({
      jql: `project = "${resource}" ORDER BY updated DESC`,
      maxResults: String(PAGE),
      fields: 'summary,description,status',
      ...(cursor && { nextPageToken: cursor }),
    })
    const { issues, nextPageToken, isLast } = objectOrEmpty((await request(`rest/api/3/search/jql?${query}`)).value)
    const toRow = (row: unknown) =>
      toItem('issue', {
        id: at(row, 'key'),
        title: at(row, 'fields', 'summary'),
        body: docText(at(row, 'fields', 'description')),
        state: at(row, 'fields', 'status', 'name'),
        url: `${baseUrl}/browse/${encodeURIComponent(String(at(row, 'key')))}`,
      })
    return page(issues, 'Jira', toRow, isLast === true ? '' : nextPageToken)
  },
}

const linear: Tracker = {
  async probe(request) {
    const { value } = await request('graphql', { query: 'query { viewer { id } }' })
    if (!at(value, 'data', 'viewer', 'id')) throw new ProviderError('Linear не подтвердил пользователя')
  },

  async issues(request, { resource }, cursor) {
    const variables = { team: resource, after: cursor ?? null }
    const { value } = await request('graphql', { query: LINEAR_ISSUES, variables })
    const found = at(value, 'data', 'issues')
    const toRow = (row: unknown) => {
      const { id, identifier, title, description, url } = objectOrEmpty(row)
      const heading = `${textOrEmpty(identifier).slice(0, KEY)} ${textOrEmpty(title)}`
      return toItem('issue', { id, title: heading, body: description, url, state: at(row, 'state', 'name') })
    }
    const { hasNextPage, endCursor } = objectOrEmpty(at(found, 'pageInfo'))
    return page(at(found, 'nodes'), 'Linear', toRow, hasNextPage === true ? endCursor : '')
  },
}

const sentry: Tracker = {
  probe: (request, { resource }) => request(`projects/${resource.split('/').map(encodeURIComponent).join('/')}/`),

  async issues(request, { resource }, cursor) {
    const [organization = '', project = ''] = resource.split('/')
    const query = new URLSearchParams({
      query: `project:${project} is:unresolved`,
      limit: String(PAGE),
      ...(cursor && { cursor }),
    })
    const { value, headers } = await request(`organizations/${encodeURIComponent(organization)}/issues/?${query}`)
    const next = (headers.get('link') ?? '')
      .split(',')
      .map((part) => /rel="next".*results="true".*cursor="([^"]*)"/.exec(part)?.[1])
      .find(Boolean)
    const toRow = (row: unknown) => {
      const { id, title, culprit, status: state, permalink: url } = objectOrEmpty(row)
      const body = [culprit, at(row, 'metadata', 'value')].map(textOrEmpty).filter(Boolean).join('\n')
      return toItem('issue', { id, title, body, state, url })
    }
    return page(value, 'Sentry', toRow, next)
  },
}

export const TRACKERS = { jira, linear, sentry }
