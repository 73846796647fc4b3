import { text as asStr, searchable } from '#shared/base'
import { type PhoneApp, PhoneError } from '../driver.ts'
import type { Args } from './arguments.ts'
import type { PhoneCall } from './phone-call.ts'

const LAUNCH_MS = 700
/** A phone that does nothing else starts any app by then. */
const SLOW_LAUNCH_MS = 5000
const LINK_MS = 600
const MOST_LISTED = 120
const APP_ID = /^[a-z][\w-]*(\.[\w-]+)+$/i

/** The id of the installed app that fits the name best, else the name itself: the phone may know it. */
async function resolveApp({ driver }: PhoneCall, name: string): Promise<string> {
  const query = searchable(name)
  const inId = query.replace(/\s+/g, '')
  // A name may look like an id, as "Booking.com", but a whole id is no part of another one.
  const isPartOf = (id: string) => !APP_ID.test(name) && searchable(id).includes(inId)
  const apps = await driver.apps().catch(() => [])
  const found =
    apps.find(({ id }) => id === name) ??
    apps.find((app) => searchable(app.name) === query) ??
    apps.find((app) => searchable(app.name).startsWith(query)) ??
    apps.find((app) => searchable(app.name).includes(query) || isPartOf(app.id))
  return found?.id ?? name
}

const inFront = async ({ driver }: PhoneCall): Promise<string> => driver.currentApp().catch(() => '')

function named(args: Args): string {
  const name = asStr(args.name).trim()
  if (name) return name
  throw new PhoneError('bad_args', 'укажи name')
}

export async function openApp(call: PhoneCall, args: Args): Promise<string> {
  const name = named(args)
  const [id, before] = await Promise.all([resolveApp(call, name), inFront(call)])
  await call.act((phone) => phone.launch(id))
  const started = performance.now()
  for (;;) {
    await call.pause(LAUNCH_MS)
    const now = await inFront(call)
    // Some phones don't tell what is in front.
    if (!now || now === id) return `открыл ${id}`
    // An app that was named by its icon, or one that begins with a question of the system.
    if (now !== before) return id === name ? `открыл ${now}` : `запустил ${id}, на экране ${now}`
    if (performance.now() - started < SLOW_LAUNCH_MS) continue
    const hint = 'Если это оно и есть, продолжай; что установлено, покажет phone_app action=list'
    throw new PhoneError('not_opened', `«${name}» не открылось, на экране по-прежнему ${now}. ${hint}`)
  }
}

async function closeApp(call: PhoneCall, args: Args): Promise<string> {
  const id = await resolveApp(call, named(args))
  await call.act((phone) => phone.terminate(id))
  return `закрыл ${id}`
}

export async function openLink(call: PhoneCall, args: Args): Promise<string> {
  const link = asStr(args.url) || asStr(args.name)
  if (!link) throw new PhoneError('bad_args', 'укажи url')
  await call.act((phone) => phone.openUrl(link))
  await call.pause(LINK_MS)
  return 'открыл ссылку'
}

const lineOf = ({ id, name }: PhoneApp) => (name && name !== id ? `${name} — ${id}` : id)

async function listApps({ driver }: PhoneCall, args: Args): Promise<string> {
  const query = asStr(args.name).toLowerCase()
  const all = await driver.apps()
  // An Android phone names only what its user has installed, which may be nothing.
  if (all.length === 0 && driver.os === 'ios') {
    throw new PhoneError(
      'app',
      'iPhone не дал список приложений: скорее всего, нужен кабель. Открыть можно и без списка, по id',
    )
  }
  const apps = all.filter(({ id, name }) => [id, name].some((each) => each.toLowerCase().includes(query)))
  const more = apps.length > MOST_LISTED ? ` (первые ${MOST_LISTED}, сузь name)` : ''
  return [`${apps.length} прил.${more}`, ...apps.slice(0, MOST_LISTED).map(lineOf)].join('\n')
}

export async function useApps(call: PhoneCall, args: Args): Promise<string> {
  switch (args.action) {
    case 'open':
      return call.withReport(await openApp(call, args), args.then)
    case 'close':
      return call.withReport(await closeApp(call, args), args.then)
    case 'url':
      return call.withReport(await openLink(call, args), args.then)
    case 'current':
      return `на экране: ${(await call.driver.currentApp()) || '?'}`
    case 'list':
      return listApps(call, args)
    default:
      throw new PhoneError('bad_args', 'action: open | close | list | current | url')
  }
}
