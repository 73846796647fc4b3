// Pages of other people's programs. All of them share one browser, in which each has a storage of its own.

import type { PartitionRules, SealedRules, ViewHandlers } from '../web-types.ts'
import { createPartition, type EnginePartition, type PartitionDeps } from './partition.ts'
import type { PageRules } from './view.ts'

export const NO_HANDLERS: ViewHandlers = {
  windowOpen() {},
  download: () => undefined,
  login: async () => undefined,
  dialog: async ({ type }) => ({ accept: type === 'beforeunload' }),
}

const RULES: PartitionRules = {
  identity: ({ userAgent }) => ({ userAgent, acceptLanguage: 'ru', brands: [], platform: '' }),
  blockedPorts: () => [],
  allowsRequest: () => false,
  scripts: [],
}

export const createSealedPartition = (deps: Omit<PartitionDeps, 'rules' | 'sealed'>): EnginePartition =>
  createPartition({ ...deps, rules: RULES, sealed: true })

/** For one page: it remembers that its document has been loaded. */
export function sealedPage({ origin, answer, scripts }: SealedRules): PageRules {
  let isLoaded = false

  async function replyTo({ method, url }: { method: string; url: string }) {
    const { status, headers, body } = await answer({ method, path: new URL(url).pathname })
    return {
      responseCode: status,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      body,
    }
  }

  return {
    scripts,
    guard(session) {
      /** The page may be gone before its answer. */
      const ignore = () => {}
      session.on('Fetch.requestPaused', ({ requestId, request, resourceType }) => {
        const isDocument = resourceType === 'Document'
        const isAllowed = request.url.startsWith(`${origin}/`) && !(isDocument && isLoaded)
        isLoaded ||= isDocument
        const refuse = (errorReason: 'Aborted' | 'Failed') =>
          session.send('Fetch.failRequest', { requestId, errorReason }).catch(ignore)
        // After an aborted load the page stays as it is.
        if (!isAllowed) return void refuse('Aborted')
        replyTo(request).then(
          (reply) => session.send('Fetch.fulfillRequest', { requestId, ...reply }).catch(ignore),
          () => refuse('Failed'),
        )
      })
      return session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] })
    },
  }
}
