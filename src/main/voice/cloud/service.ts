import { configuration } from '#main/base/platform'
import { type AccountService, fetchJson } from '#main/online/account'
import { idOrNothing, messageOf, textOrEmpty } from '#shared/base'
import type { OpenRecogniser } from '../recogniser.ts'
import type { Recognisers } from '../sessions/session.ts'
import { deepgram } from './deepgram.ts'
import { groq } from './groq.ts'
import { soniox } from './soniox.ts'
import type { TicketedProvider } from './types.ts'

const PROVIDERS: Readonly<Record<string, TicketedProvider>> = { groq, deepgram, soniox }

/** `stream`: hears speech while it is spoken. `utterance`: gets whole utterances. */
type Mode = 'stream' | 'utterance'

export interface VoiceServiceDeps {
  /** Where recognisers are opened, and where their use is reported; empty when the build names none. */
  addresses: { tickets: string; usage: string }
  account: Pick<AccountService, 'readSession'>
  /** Whole utterances cost less than a stream. */
  economy(): boolean
}

/** The recognisers of the cloud. Our service chooses the provider and pays it; the user's account opens it. */
export function createVoiceService({ addresses, account, economy }: VoiceServiceDeps) {
  const { accountApi: names } = configuration

  async function ticketFor(mode: Mode) {
    if (!addresses.tickets)
      throw new Error(
        'Облачное распознавание не настроено: в этой сборке нет адреса службы. Выберите распознавание на этом компьютере.',
      )
    const session = await account.readSession()
    if (!session) throw new Error('Войдите в аккаунт, чтобы распознавать речь в облаке.')
    const answer = await fetchJson(addresses.tickets, { [names.token]: session.token, mode })
    const provider = PROVIDERS[textOrEmpty(answer.provider)]
    const [url, token] = [answer.url, answer.token].map(idOrNothing)
    if (!provider || !url || !token)
      throw new Error(idOrNothing(answer.error) ?? 'Служба распознавания не выдала доступ. Попробуйте позже.')
    return { provider, url, token }
  }

  const openIn =
    (mode: () => Mode): OpenRecogniser =>
    async (options, events) => {
      const { provider, ...ticket } = await ticketFor(mode())
      return provider(ticket, options, events)
    }

  return {
    recognisers: {
      primary: openIn(() => (economy() ? 'utterance' : 'stream')),
      fallback: openIn(() => 'utterance'),
    } satisfies Recognisers,

    /** A report that is lost costs the user nothing. */
    async reportUsage(provider: string, seconds: number): Promise<void> {
      if (!addresses.usage || !Object.hasOwn(PROVIDERS, provider) || seconds === 0) return
      try {
        const session = await account.readSession()
        if (session) await fetchJson(addresses.usage, { [names.token]: session.token, provider, seconds })
      } catch (error) {
        console.warn('[voice] расход не передан:', messageOf(error))
      }
    },
  }
}
