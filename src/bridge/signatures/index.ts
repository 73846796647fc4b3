import type { DesktopSignatures } from './desktop.ts'
import type { StoredSignatures } from './stored.ts'
import type { TerminalSignatures } from './terminals.ts'

/**
 * What the members take and give: a function with the plain answer for a request or message, the values of the
 * callback for an event, the type of a value. Members without a line here take and give unknown values.
 */
export interface Signatures extends TerminalSignatures, StoredSignatures, DesktopSignatures {}
