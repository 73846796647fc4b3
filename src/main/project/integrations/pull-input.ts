import { objectOrEmpty, textOrEmpty, trimmed } from '#shared/base'
import { sha256 } from '#shared/platform'
import type { PullRequest } from '#shared/project/integrations'
import { isUuid } from '#shared/team/tasks'

const TITLE = 250
const BODY = 50_000
const COMMIT = /^(?:[\da-f]{40}|[\da-f]{64})$/i
const BRANCH = /^(?!-)[^\s\p{Cc}~^:?*[\\]{1,200}$/u

const isBranch = (value: unknown): value is string =>
  typeof value === 'string' && BRANCH.test(value) && !/\.\.|@\{/.test(value)

export function validatePull(input: unknown): PullRequest {
  const { id, connectionId, title, body, head, base, expectedHead, draft, confirmed } = objectOrEmpty(input)
  if (
    isUuid(id) &&
    isUuid(connectionId) &&
    confirmed === true &&
    COMMIT.test(textOrEmpty(expectedHead)) &&
    trimmed(textOrEmpty(title)) &&
    textOrEmpty(title).length <= TITLE &&
    typeof body === 'string' &&
    body.length <= BODY &&
    typeof draft === 'boolean' &&
    isBranch(head) &&
    isBranch(base)
  )
    return {
      id,
      connectionId,
      title: textOrEmpty(title),
      body,
      head,
      base,
      expectedHead: textOrEmpty(expectedHead),
      draft,
    }
  throw new Error('Проверьте и подтвердите PR/MR, ветки и точный SHA')
}

/** Tells whether a repeated id asks for the same request. */
export const digestOf = (request: PullRequest): string => sha256(JSON.stringify(request))
