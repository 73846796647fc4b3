import { commonDirOf } from '#main/base/git'
import { idOrNothing, isRecord, objectOrEmpty, onlyObjects, sharedRuns, textOrEmpty } from '#shared/base'
import { type Json, known, NO_TITLE, timeOrNothing } from '../fields.ts'
import { latestFirst } from '../scan.ts'
import type { AdapterContext, SessionAdapter, SessionRef } from '../types.ts'
import { samePath } from './command.ts'
import { failureOf, findOpencode, jsonOf, type Opencode, SESSION_ID_RE } from './program.ts'
import { IO_TIMEOUT_MS } from './run.ts'

const LIST_DEFAULT_MAX = 1000
const API_PAGE = 500
const API_MAX_PAGES = 6

/** The two versions keep it in different fields. */
export const folderOf = ({ directory, location }: Json): string | undefined =>
  idOrNothing(directory) ?? idOrNothing(objectOrEmpty(location).directory)

const sharedLists = sharedRuns<Json[]>()

/**
 * The program answers for a repository with all its worktrees. A project's list asks for each of them at once, and eight runs would
 * take a gigabyte to say the same.
 */
async function listAround({ cwd, home, cmd }: AdapterContext, opencode: Opencode, count: number): Promise<Json[]> {
  const project = await commonDirOf(cwd).catch(() => cwd)
  return sharedLists(JSON.stringify([project, home, cmd, count]), () => listOfProject(opencode, count))
}

async function listOfProject(opencode: Opencode, count: number): Promise<Json[]> {
  const form = ['-n', String(count), '--format', 'json']
  const v2Words = ['session', 'list', '--standalone', ...form]
  const answer = await opencode.run(['session', 'list', ...form], v2Words, IO_TIMEOUT_MS)
  if (answer.code !== 0) throw new Error(`opencode session list ${failureOf(answer)}`)
  if (!answer.stdout.toString().trim()) return []
  const list = await jsonOf(answer, 'opencode session list')
  return onlyObjects(isRecord(list) ? list.sessions : list)
}

/** The sessions of all folders, which only 2.x can tell; nothing when it does not. */
async function listAllViaApi(opencode: Opencode, count: number): Promise<Json[] | undefined> {
  const pageSize = Math.min(API_PAGE, count)
  const sessions = new Map<unknown, Json>()
  let cursor = ''
  for (let pages = 0; pages < API_MAX_PAGES && sessions.size < count; pages++) {
    const params = ['--param', `limit=${pageSize}`, ...(cursor ? ['--param', `cursor=${cursor}`] : [])]
    const answer = await opencode.run([], ['api', '--standalone', ...params, 'session.list'], IO_TIMEOUT_MS)
    const page = objectOrEmpty(await jsonOf(answer, 'opencode api session.list').catch(() => undefined))
    if (answer.code !== 0 || !Array.isArray(page.data)) return undefined
    const added = onlyObjects(page.data).filter(({ id }) => id && !sessions.has(id))
    for (const session of added) sessions.set(session.id, session)
    cursor = textOrEmpty(objectOrEmpty(page.cursor).next)
    if (added.length === 0 || !cursor || page.data.length < pageSize) break
  }
  return [...sessions.values()]
}

function refOf(session: Json): SessionRef {
  const time = objectOrEmpty(session.time)
  return known<SessionRef>({
    provider: 'opencode',
    sessionId: textOrEmpty(session.id),
    title: idOrNothing(session.title) ?? NO_TITLE,
    cwd: folderOf(session),
    mtime: [session.updated, session.created, time.updated, time.created].map(timeOrNothing).find(Boolean) ?? 0,
    size: 0,
    // Only the API also lists the sessions of helpers.
    background: session.parentID ? true : undefined,
  })
}

export const listOpencodeSessions: SessionAdapter['discover'] = async (ctx, { all, limit = 0 } = {}) => {
  const opencode = await findOpencode(ctx)
  if (!opencode) return []
  const count = limit >= 1 ? Math.floor(limit) : LIST_DEFAULT_MAX
  const everywhere = all && opencode.major >= 2 ? await listAllViaApi(opencode, count) : undefined
  return (everywhere ?? (await listAround(ctx, opencode, count)))
    .map(refOf)
    .filter(({ sessionId, cwd }) => SESSION_ID_RE.test(sessionId) && (all || !cwd || samePath(cwd, ctx.cwd)))
    .sort(latestFirst)
}
