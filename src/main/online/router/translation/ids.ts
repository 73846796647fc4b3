import { randomBytes } from 'node:crypto'
import { onlyObjects } from '#shared/base'
import { blocksOf } from './blocks.ts'

const idAfter = (prefix: string) => () => prefix + randomBytes(12).toString('hex')

export const newMessageId = idAfter('msg_')
export const newToolId = idAfter('toolu_')

/** Names the tool calls of one answer; a call without an id of the model's gets one. */
export type CallIds = (id?: string) => string

/**
 * Models call their tools by ids like "functions.Read:0". Claude Code keeps such an id, and with it its own vendor would
 * refuse the whole conversation once it goes on there.
 *
 * Some models count their calls anew in each answer. Claude Code takes two calls of one id for the same, and the model would
 * order the second one again and again, because it never hears of its result.
 */
export function idsForClient(messages: unknown): CallIds {
  const taken = new Set(onlyObjects(messages).flatMap(({ content }) => blocksOf(content).map(({ id }) => id)))
  return (id = newToolId()) => {
    const plain = id.replace(/[^\w-]/g, (character) => `-x${character.charCodeAt(0).toString(16)}-`)
    const free = taken.has(plain) ? `${newToolId()}-${plain}` : plain
    taken.add(free)
    return free
  }
}

/** A model that sees its ids changed forms its next ones wrongly, and the service no longer finds the tool in them. */
export const idForModel = (id: string): string =>
  id
    .replace(/^toolu_[\da-f]{24}-/, '')
    .replace(/-x([\da-f]+)-/g, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
