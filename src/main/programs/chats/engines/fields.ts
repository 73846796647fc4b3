import { isRecord, onlyObjects, textOnly } from '#shared/base'
import { type ChatQuestion, type PermissionDecision, REFUSED } from '#shared/programs/chats'
import type { EngineTurn } from '../engine.ts'

// A program may print anything: its messages are read field by field, and a field of the wrong kind counts as absent.

export type Fields = Record<string, unknown>

export const recordOnly = (value: unknown): Fields | undefined => (isRecord(value) ? value : undefined)

/** The first of the values that is a text with something in it. */
export const firstText = (...values: unknown[]): string | undefined => values.map(textOnly).find(Boolean)

export const optionsIn = (value: unknown) =>
  onlyObjects(value).map(({ label, description }) => ({
    label: textOnly(label) ?? '',
    description: textOnly(description),
  }))

/** The decision as the chat may remember it. */
export function withoutSecrets(
  decision: PermissionDecision,
  questions: readonly ChatQuestion[] = [],
): PermissionDecision {
  const secrets = questions.filter(({ secret }) => secret)
  if (!decision.answers || secrets.length === 0) return decision
  const told = Object.entries(decision.answers).filter(([answered]) => !secrets.some(({ id }) => id === answered))
  return { ...decision, answers: Object.fromEntries(told) }
}

/** Why the human has denied it, if he says so. */
export const reasonOf = ({ behavior, message }: PermissionDecision): string | undefined =>
  behavior === 'deny' && message !== REFUSED ? message : undefined

/** What only the model reads. */
export const addedTo = ({ originals, recall }: Pick<EngineTurn, 'originals' | 'recall'>): string[] =>
  [originals, recall].flatMap((text) => text || [])

/** What the human wrote, followed by the attached texts and what the program may not know. */
export function textsOf({ text, blocks = [], ...turn }: EngineTurn): string[] {
  const texts = blocks.flatMap((block) => (block.type === 'text' && block.text ? [block.text] : []))
  return [...(texts.length > 0 ? texts : [text]), ...addedTo(turn)]
}

/** What was allowed for the session is remembered by site: one question takes the agent to dozens of pages. */
export const siteOf = (url = ''): string => (URL.canParse(url) && new URL(url).host) || url

/** A tool of the application's own server. A teammate's card says whether it may use them: nobody is asked again. */
export const isOwnTool = (name: string): boolean => /^(mcp__)?yelto_team_/.test(name)
