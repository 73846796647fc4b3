import { localFormat, relTime } from '#pages/kit/format'
import type { LinkEntry, SessionListRow } from '#shared/programs/conversations'
import type { ProviderId } from '#shared/programs/sessions'
import { providerLabel } from './programs.ts'

export const rowKey = ({ conversationId, provider, id }: SessionListRow): string =>
  conversationId || `${provider}:${id}`

/** The program that last ran the conversation. */
export const launchOf = ({ lastLaunch, provider }: SessionListRow): ProviderId => lastLaunch?.provider ?? provider

export const shortWhen = (time: number): string => relTime(time).replace(/ назад$/, '')

export const fullWhen = localFormat({ dateStyle: 'short', timeStyle: 'medium' })

const LINK_STATES = { ok: '', missing: ' — файл удалён', stale: ' — файл подменён' }

export const linksTitle = (links: readonly LinkEntry[]): string =>
  links
    .map(
      ({ provider, lastSeenMtime: seen, state }) =>
        providerLabel(provider) + (seen ? ` (${relTime(seen)})` : '') + LINK_STATES[state],
    )
    .join(' · ')
