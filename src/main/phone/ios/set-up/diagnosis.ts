import { PhoneError, PhoneStepError } from '../../driver.ts'

const REASON_LENGTH = 300

/** What the log of a failed start says, and what the user can do about it; the first that fits. */
const CAUSES: readonly [RegExp, step: string, code?: string][] = [
  [
    /enabling automation mode/i,
    'На iPhone запрос «Enable UI Automation»: введите код-пароль на телефоне в течение минуты и повторите подключение',
  ],
  [/DeviceLocked|device is locked|passcode/i, 'Разблокируйте iPhone и повторите подключение'],
  [
    /not been explicitly trusted|untrusted|0xe8008018|not trusted/i,
    'Доверьте разработчика на iPhone: Настройки → Основные → VPN и управление устройством → ваш Apple ID → Доверять',
  ],
  [
    /Library Validation|code ?sign|not valid for use in process|Team ID|0xe800801c|signature|expired|profile/i,
    'Подпись WebDriverAgent истекла или неполная (бесплатный Apple ID — 7 дней). Переустановите его через Sideloadly',
    'need_wda',
  ],
  [/developer ?mode/i, 'Включите «Режим разработчика» на iPhone и перезагрузите его'],
]

export function diagnose(log: string): PhoneError {
  const cause = CAUSES.find(([words]) => words.test(log))
  if (cause) return new PhoneStepError(cause[1], cause[2])
  return new PhoneError('wda', `WebDriverAgent не запустился: ${log.slice(-REASON_LENGTH) || 'нет ответа'}`)
}
