import { text as asStr } from '#shared/base'
import type { PhoneDevice } from '#shared/phone'
import type { Args } from './arguments.ts'
import type { PhonesForAgents } from './phone-call.ts'

const NO_PHONE =
  'Телефон не подключён. Попроси человека подключить iPhone или Android кабелем (или по Wi-Fi) и открыть панель «Телефон».'
const STATE = {
  off: 'не подключён',
  connecting: 'подключается',
  ready: 'готов',
  human: 'ждёт человека',
  error: 'ошибка',
}
const VIA = { usb: 'кабель', wifi: 'без провода' }
const SEEN = { usb: 'кабель', wifi: 'сеть' }

function describe({
  os,
  name,
  osVersion,
  id,
  via,
  links,
  state,
  stage,
  app,
  screen,
  step,
  error,
}: PhoneDevice): string {
  const isPhoneOfApple = os === 'ios'
  const facts = [
    osVersion ? `${name} (${isPhoneOfApple ? 'iOS' : 'Android'} ${osVersion})` : name,
    `id ${id}`,
    via ? VIA[via] : links.map((link) => SEEN[link]).join('+') || '—',
    state === 'connecting' && stage ? `${STATE[state]} (${stage})` : STATE[state],
    app && `на экране ${app}`,
    screen && `${screen.w}×${screen.h} ${isPhoneOfApple ? 'pt' : 'px'}`,
  ]
  return [
    facts.filter(Boolean).join(' · '),
    ...(step ? [`  → человеку: ${step}`] : []),
    ...(error ? [`  ошибка: ${error}`] : []),
  ].join('\n')
}

/** Tells of all phones. It never fails: what stands in the way of a phone is part of the answer. */
export async function statusText(phones: PhonesForAgents, args: Args): Promise<string> {
  await phones.scan().catch(() => {})
  if (args.connect === true) await phones.ensureReady(asStr(args.device) || undefined).catch(() => {})
  const { devices, notes } = phones.list()
  if (devices.length === 0) return [NO_PHONE, ...notes].join('\n')
  return [...devices.map(describe), ...notes.map((note) => `примечание: ${note}`)].join('\n')
}
