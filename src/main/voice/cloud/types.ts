import type { Recogniser, RecogniserEvents, SpeechOptions } from '../recogniser.ts'

/** What opens a provider to one session. */
export interface ProviderTicket {
  url: string
  token: string
}

export type TicketedProvider = (
  ticket: ProviderTicket,
  options: SpeechOptions,
  events: RecogniserEvents,
) => Promise<Recogniser>
