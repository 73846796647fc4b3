// A conversation in the form of OpenCode's own export, which its import takes.

import type { CanonSession } from '#shared/programs/canon'
import { opencodeIdTail } from '#shared/programs/harness'
import { type Json, known } from '../fields.ts'
import { derivedId, type Entry, type EntryOptions, entriesOf, seedBytes } from './entries.ts'
import type { OpencodeModel } from './subcommands.ts'
import { NO_VERSION } from './version.ts'

const AGENT = 'build'
const SLUG_LENGTH = 40
const UNUSED = { cost: 0, tokens: { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } } }

interface ExportOptions extends EntryOptions {
  major: number
  cwd: string
  /** the model that goes on with the conversation */
  model?: OpencodeModel
}

/** What the messages of a document have in common. */
type Common = OpencodeModel & { sessionID: string; cwd: string }

function slugify(title: string, sessionId: string): string {
  const words = title.toLowerCase().replace(/[^a-z0-9а-яё]+/g, '-')
  return `${words.replace(/^-|-$/g, '').slice(0, SLUG_LENGTH) || 'yelto-handoff'}-${sessionId.slice(-6)}`
}

function messageV1({ id, role, time, text, synthetic, parentId }: Entry, { sessionID, cwd, ...model }: Common): Json {
  const info =
    role === 'user'
      ? { time: { created: time }, agent: AGENT, model }
      : {
          time: { created: time, completed: time },
          parentID: parentId ?? id,
          modelID: model.modelID,
          providerID: model.providerID,
          mode: AGENT,
          agent: AGENT,
          path: { cwd, root: cwd },
          ...UNUSED,
        }
  const part = { id: derivedId('prt', time, 0, `${sessionID}|${id}|0`), sessionID, messageID: id, type: 'text', text }
  return { info: { id, sessionID, role, ...info }, parts: [{ ...part, ...(synthetic && { synthetic }) }] }
}

function messageV2({ id, role, time, text }: Entry, { modelID, providerID }: Common): Json {
  if (role === 'user') return { id, type: role, time: { created: time }, text, files: [], agents: [] }
  const author = { agent: AGENT, model: { id: modelID, providerID } }
  const content = [{ type: 'text', text }]
  return { id, type: role, time: { created: time, completed: time }, ...author, content, finish: 'stop', ...UNUSED }
}

export function buildOpencodeExport(session: CanonSession, options: ExportOptions) {
  const { meta } = session
  const { sessionId: id, cwd, major } = options
  const { entries, start, warnings, lastMessageId } = entriesOf(session, options)
  const common = {
    providerID: options.model?.providerID ?? meta.modelProvider ?? 'yelto',
    modelID: options.model?.modelID ?? meta.model ?? 'imported',
    sessionID: id,
    cwd,
  }
  // The import puts in the project of its folder, but refuses a document without one.
  const projectID = `prj_${opencodeIdTail(seedBytes(cwd))}`
  const title = meta.title || 'Перенесённая беседа YeltoCode'
  const model = options.model && { id: common.modelID, providerID: common.providerID }
  const time = { created: Math.floor(meta.createdAt || start), updated: Math.floor(meta.updatedAt || Date.now()) }
  const metadata = known({
    yelto_conversation_id: session.conversationId,
    yelto_origin_provider: meta.sourceProvider,
    yelto_origin_session: meta.sourceSessionId,
    yelto_origin_model: meta.model,
  })
  const info: Json =
    major < 2
      ? {
          id,
          slug: slugify(title, id),
          projectID,
          directory: cwd,
          path: '',
          title,
          version: NO_VERSION,
          model,
          time,
          metadata,
        }
      : { id, projectID, title, agent: AGENT, model, ...UNUSED, time, location: { directory: cwd }, metadata }
  const messages = entries.map((entry) => (major < 2 ? messageV1 : messageV2)(entry, common))
  return { data: { info: known(info), messages }, warnings, written: entries.length, lastMessageId }
}
