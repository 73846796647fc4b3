import { randomBytes } from 'node:crypto'

const idAfter = (prefix: string) => () => prefix + randomBytes(12).toString('hex')

export const newMessageId = idAfter('msg_')
export const newToolId = idAfter('toolu_')
