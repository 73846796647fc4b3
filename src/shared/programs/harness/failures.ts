import { fmtDateTime, foldSpaces } from '#shared/base'
import { type HarnessId, harnessCaps, type ProgramWith, programsWith } from './caps.ts'
import { parseLimitReset } from './limit-reset.ts'

/**
 * Why an agent program could not answer, as far as it matters for what the user can do about it. `login`: nobody is signed
 * in, or no longer. `session`: the conversation that it was to continue is gone. `account`: it has thoughts of the model that
 * are locked for whoever is signed in now. `region`: see `OF_REGION`. `limit`: that of a subscription. `rate`: the service
 * takes only so many requests a minute, or has a quota. `filter`: the service keeps such answers back. `intercepted`: something
 * on the way has answered, such as a hotel's login page.
 */
export type FailureKind =
  | 'region'
  | 'login'
  | 'limit'
  | 'balance'
  | 'rate'
  | 'overload'
  | 'network'
  | 'intercepted'
  | 'context'
  | 'model'
  | 'session'
  | 'account'
  | 'filter'

export interface ProgramFailure {
  kind: FailureKind
  /** The end of a limit, when the program names it. */
  resetsAt?: number
}

/**
 * Model services refuse requests from some countries: for many users, whenever their VPN is off. Programs take that
 * for a sign-in that has ended.
 */
export const OF_REGION = /request not allowed|unsupported_country|country, region, or territory|restricted region/i
/** The same where the user's own rules let nothing out: the VPN or the proxy that they demand is away. */
export const NO_WAY_OUT: ProgramFailure = { kind: 'region' }
export const NOT_SERVED = 'Сервис модели не обслуживает страну, из которой вы выходите в сеть: включите VPN или прокси'

/** With these words Claude Code ends an answer that has not come, or not whole. Before them it says why in many ways. */
export const ANSWER_CUT_OFF =
  /(?:the response above may be incomplete|(?:before a|no) response was produced\. try again)\.?$/i

/** The first that fits. All programs: the services behind them say much the same. */
const SIGNS: readonly (readonly [FailureKind, RegExp])[] = [
  ['region', OF_REGION],
  // The first in the words of Claude Code. Others show the title of Cloudflare's page, or the status of a login page.
  ['intercepted', /empty or malformed response|just a moment\.\.\.|(?:status|error:?|code) 511\b/i],
  // Codex takes it for a lost connection.
  ['filter', /content[_ ]filter/i],
  ['session', /no conversation found|session.{0,60}not found|could not find session|no rollout found/i],
  ['account', /invalid_encrypted_content|encrypted content .*could not be verified/i],
  [
    'login',
    /not logged in|run \/login|codex login|authentication[_ ](?:error|failed)|oauth token|sign in again|invalid (?:api key|bearer token|authentication)|(?:status|error:?|code) 401\b|unauthorized/i,
  ],
  [
    'balance',
    /credit balance|workspace is out of credits|spend cap|quota exceeded|payment is past due|insufficient[_ ](?:credits|balance|funds|quota)|exceeded your current quota|(?:status|error:?|code) 402\b|payment required/i,
  ],
  [
    'limit',
    /(?:hit|reached) your .{0,60}(?:limit|budget)|(?<!not your )usage limit|out of (?:extra )?usage|(?<!(?:rate|context)[ _-]?)limit reached/i,
  ],
  [
    'context',
    /prompt is too long|request too large \(max|context (?:window|length|limit|overflow)|too many tokens(?!.{0,20}please wait)/i,
  ],
  ['rate', /too many (?:requests|tokens)|limiting requests|rate.?limit|\(429\)|(?:status|error:?|code) 429\b/i],
  ['overload', /overloaded|at capacity|high demand|(?:status|error:?|code) 5\d\d\b|server.?error/i],
  ['model', /model.{0,60}(?:not (?:found|exist|available|supported)|may not exist)|model_not_found/i],
  [
    'network',
    /connection (?:error|refused|reset|closed|dropped)|unable to connect|stream disconnected|error sending request|timed? ?out|ENOTFOUND|EAI_AGAIN|ECONN|fetch failed|dns|no internet/i,
  ],
  ['network', ANSWER_CUT_OFF],
]

/** No failure of the network, though programs call it so: trying again is in vain, and their own words say what helps. */
export const OF_CERTIFICATE =
  /\bssl\b|certificate|self[-_ ]signed|\bCERT_|UNABLE_TO_(?:GET|VERIFY)|NODE_EXTRA_CA_CERTS/i

/**
 * The end of a limit is named without its seconds, and the user's clock may be ahead of the service's: an agent that asks again
 * right after it may be refused once more, with the same time. It is to wait another moment then, not another day.
 */
const JUST_RESET_MS = 10 * 60_000

/** What kind of failure these words of a program tell of; nothing for any other. */
export function programFailure(said: string, now: number): ProgramFailure | undefined {
  const words = foldSpaces(said)
  const kind = SIGNS.find(([, sign]) => sign.test(words))?.[0]
  if (!kind || (kind === 'network' && OF_CERTIFICATE.test(words))) return undefined
  const resetsAt = kind === 'limit' ? parseLimitReset(words, now, JUST_RESET_MS) : undefined
  return { kind, ...(resetsAt !== undefined && { resetsAt }) }
}

const REASONS: Readonly<Record<FailureKind, string>> = {
  region:
    'не получил ответа: сервис модели не обслуживает страну, из которой вы выходите в сеть. Включите VPN или прокси',
  login: 'не подключён: нужно войти в аккаунт',
  limit: 'остановился: лимит подписки исчерпан',
  balance: 'остановился: на балансе аккаунта не хватает средств',
  rate: 'не получил ответа: превышен лимит запросов или квота',
  overload: 'не получил ответа: сервис модели перегружен',
  network: 'не получил ответа: нет связи с сервисом модели',
  intercepted:
    'не получил ответа: вместо сервиса модели ответила страница входа в сеть, VPN, прокси или шлюз. Проверьте подключение',
  context:
    'не может продолжить: беседа больше не помещается в память модели. Сожмите её командой /compact или начните новую',
  model: 'не может ответить: выбранная модель недоступна для этого аккаунта',
  session: 'не нашёл свою часть беседы',
  account:
    'не может продолжить: начало беседы закрыто для этого аккаунта. Отправьте сообщение ещё раз, и она продолжится в новой сессии',
  filter: 'не закончил ответ: его заблокировал фильтр сервиса модели',
}

/** The failure in the user's words. They may be read on another day, so a time always has its date. */
export const failureText = (program: HarnessId, { kind, resetsAt }: ProgramFailure): string =>
  `${harnessCaps(program).label} ${REASONS[kind]}${resetsAt ? ` до ${fmtDateTime(resetsAt)}` : ''}.`

/** The program in which the user has to sign in, when the text says so in the words above. */
export const loginAskedBy = (text: string): ProgramWith<'accounts'> | undefined =>
  programsWith('accounts').find((program) => text.includes(failureText(program, { kind: 'login' })))
