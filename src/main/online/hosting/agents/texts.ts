import {
  type DeployResult,
  type HostedApp,
  type HostingJob,
  type HostingServer,
  type HostingSnapshot,
  hostingLocationName,
  rubles,
} from '#shared/online/hosting'

const OUTPUT_LIMIT = 30_000

const RUNTIME_STATE: Readonly<Record<string, string>> = {
  unknown: 'не проверен',
  missing: 'не подготовлен (подготовится сам при первой публикации)',
  outdated: 'yelto-host устарел (обновится сам при публикации)',
  unreachable: 'нет связи по SSH',
}
const APP_STATE: Readonly<Record<string, string>> = {
  running: 'работает',
  exited: 'упало',
  restarting: 'перезапускается',
  stopped: 'остановлено',
  missing: 'контейнера нет',
}
const APP_KIND: Readonly<Record<string, string>> = {
  web: 'веб-приложение',
  static: 'статический сайт',
  worker: 'фоновый процесс',
}

export const rub = (kopecks: number | undefined): string => (kopecks === undefined ? '?' : rubles(kopecks))

export function ago(startMs: number): string {
  const seconds = Math.round((Date.now() - startMs) / 1000)
  return seconds < 90 ? `${seconds} с` : `${Math.round(seconds / 60)} мин`
}

export const gigabytes = (megabytes: number): number => Math.round(megabytes / 102.4) / 10

/** The end of a long text. */
export function clip(text: string, limit = OUTPUT_LIMIT): string {
  const left = text.length - limit
  return left > 0 ? `…(показан хвост, ${left} символов выше пропущено)\n${text.slice(-limit)}` : text
}

export const progress = (lines: readonly string[], most: number): string => {
  const shown = lines.slice(-most).join('\n')
  return shown && `\n--- ход работы ---\n${shown}`
}

export const jobTail = (job: HostingJob | null, lines = 15): string => progress(job?.lines ?? [], lines)

/** What an app does with changed variables. It may be stopped, a site, or not published yet. */
export const takesChange = (restarted: boolean): string =>
  restarted ? 'приложение перезапущено' : 'приложение возьмёт это при следующем запуске или публикации'

export function cloudLine({ cloud }: Pick<HostingSnapshot, 'cloud'>): string {
  const { state, email, wallet, mode, salesOpen, error } = cloud
  switch (state) {
    case 'ok': {
      const play = mode === 'sandbox' ? ' (песочница, деньги ненастоящие)' : ''
      const sales = salesOpen ? 'открыт' : 'пока закрыт'
      const balance = rub(wallet?.available)
      return `Облако YeltoCode: ${email || 'вход выполнен'}, баланс ${balance}${play}, заказ серверов ${sales}`
    }
    case 'signed-out':
      return 'Облако YeltoCode: пользователь не вошёл в аккаунт YeltoCode - серверы облака недоступны, свои работают.'
    case 'prelaunch':
      return 'Облако YeltoCode ещё не открылось - доступны только свои серверы пользователя.'
    default:
      return `Облако YeltoCode недоступно${error ? `: ${error}` : ''}. Свои серверы работают.`
  }
}

function kindOf({ simulated, source, status }: HostingServer): string {
  if (simulated) return 'тестовый сервер песочницы, публиковать на него нельзя'
  if (source === 'own') return 'свой сервер'
  return `облако YeltoCode, ${status === 'active' ? 'работает' : status}`
}

function planOf({ cloud }: HostingServer): string {
  if (!cloud) return ''
  const { planName, cpu, memoryMb, diskGb, location, billingMode, hourlyPrice, monthlyPrice, fundedThrough } = cloud
  const memory = memoryMb ? `${gigabytes(memoryMb)} ГБ` : '?'
  const price =
    billingMode === 'hourly' ? `, почасово ${rub(hourlyPrice)}/ч` : monthlyPrice ? `, ${rub(monthlyPrice)}/мес` : ''
  return [
    `; ${planName || 'тариф'} ${cpu || '?'} CPU / ${memory} / ${diskGb || '?'} ГБ`,
    location && `, ${hostingLocationName(location)}`,
    price,
    fundedThrough && `, оплачен до ${fundedThrough.slice(0, 10)}`,
    !cloud.autoRenew && ', продление выключено',
  ]
    .filter(Boolean)
    .join('')
}

function runtimeOf({ runtime: { state, memoryMb, diskFreeGb, error } }: HostingServer): string {
  if (state !== 'ready') return (RUNTIME_STATE[state] ?? state) + (error ? `: ${error}` : '')
  const disk = diskFreeGb === undefined ? '' : `, свободно ${diskFreeGb} ГБ`
  return `готов${memoryMb ? `, RAM ${memoryMb} МБ` : ''}${disk}`
}

export function serverLine(server: HostingServer): string {
  const { name, id, user, host, appsDomain } = server
  const where = `${user}@${host ?? 'адрес ещё не выдан'}`
  const domain = `Адреса приложений: <имя>.${appsDomain || '?'}`
  return `Сервер «${name}» [${id}] ${where} - ${kindOf(server)}${planOf(server)}. Публикация: ${runtimeOf(server)}. ${domain}`
}

/** Without the bullet. Two projects may have folders of one name: only the whole path tells an agent which app is its own. */
export function appFacts(app: HostedApp): string {
  const { name, state, kind, runtime, url, domains, addons, release, previous, source } = app
  const parts = [
    APP_STATE[state] ?? state,
    (APP_KIND[kind] ?? kind) + (runtime && runtime !== 'static' ? ` (${runtime})` : ''),
    url,
    domains.length > 0 && `домены: ${domains.join(', ')}`,
    addons.length > 0 && `базы: ${addons.join(', ')}`,
    `выпуск ${release}${previous ? ', есть прошлый для отката' : ''}`,
    source && `из папки ${source}`,
  ]
  return `${name}: ${parts.filter(Boolean).join(', ')}`
}

export const appLine = (app: HostedApp): string => `  • ${appFacts(app)}`

/** What runs on a server, as far as it is known. */
export const appLines = ({ apps, runtime }: HostingServer): string[] => [
  ...(apps.length > 0 && runtime.state === 'unreachable' ? ['  Приложения, какими они были при последней связи:'] : []),
  ...apps.map(appLine),
]

/** What fails in an application often does so a moment after its start. */
export const CHECK_LATER = 'Не упало ли, проверь через полминуты: hosting_status refresh=true'

/** Of a background process the server's notice tells what it needs. */
const ON_NEW_SITE = [
  'Часы на сервере по UTC: если сайт работает по расписанию, поставь TZ (hosting_env), например Europe/Moscow.',
  'Учётные записи для проб (admin/admin) на сайте настоящие: скажи пользователю сменить их пароли.',
  'Если администратором становится первый посетитель (n8n, Strapi), скажи пользователю завести его сейчас.',
].join(' ')

export function deployText({ app, files, notice, envKeys, envKept, left }: DeployResult, server: string): string {
  const { name, kind, release, previous, url, domains } = app
  const count = files ? `, файлов ${files}` : ''
  return [
    url ? `Опубликовано: ${url}` : `Запущено как фоновый процесс «${name}» (без веб-адреса)`,
    `Сервер «${server}», приложение ${name}, ${APP_KIND[kind] ?? kind}, выпуск ${release}${count}`,
    domains.length > 0 && `Свои домены: ${domains.join(', ')}`,
    notice,
    envKeys && `Переменные из .env: ${envKeys.join(', ')}`,
    envKept && `На сервере другие значения, и они оставлены: ${envKept.join(', ')}. Изменить: hosting_env`,
    left && `Не отправлены: ${left.join('; ')}`,
    !previous && kind === 'web' && ON_NEW_SITE,
    kind !== 'static' && `Журнал процесса: hosting_logs app=${name}\n${CHECK_LATER}`,
  ]
    .filter(Boolean)
    .join('\n')
}
