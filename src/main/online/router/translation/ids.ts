import { randomBytes } from 'node:crypto'

const idAfter = (prefix: string) => () => prefix + randomBytes(12).toString('hex')

export const newMessageId = idAfter('msg_')
export const newToolId = idAfter('toolu_')

/**
 * Models call their tools by ids like "functions.Read:0". Claude Code keeps such an id, and with it its own vendor would
 * refuse the whole conversation once it goes on there.
 */
export const idForClient = (id: string): string =>
  id.replace(/[^\w-]/g, (character) => `-x${character.charCodeAt(0).toString(16)}-`)

/** A model that sees its ids changed forms its next ones wrongly, and the service no longer finds the tool in them. */
export const idForModel = (id: string): string =>
  id.replace(/-x([\da-f]+)-/g, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
