import { connectBus, SERVICE_START_MS, sessionBusPath } from '../protocol/dbus.ts'
import type { Notifications } from '../types.ts'

const SERVICE = { to: 'org.freedesktop.Notifications', path: '/org/freedesktop/Notifications' }
const INTERFACE = SERVICE.to
/** The server decides how long a notice stays. */
const ITS_OWN_TIME = -1
/** The action that a click on the notice itself stands for. */
const CLICK = 'default'

/** Notices of the desktop's own notice server; without one nothing is shown. */
export async function connectNotifications(): Promise<Notifications> {
  const unsupported: Notifications = { supported: () => false, show() {} }
  const bus = await connectBus(sessionBusPath()).catch(() => undefined)
  if (!bus) return unsupported
  const clicks = new Map<number, () => void>()
  try {
    await bus.call({ ...SERVICE, method: `${INTERFACE}.GetServerInformation`, timeoutMs: SERVICE_START_MS })
    await bus.onSignal(`type='signal',interface='${INTERFACE}'`, ({ name, values }) => {
      const [id, action] = values as [number, unknown]
      if (name === `${INTERFACE}.ActionInvoked` && action === CLICK) clicks.get(id)?.()
      if (name === `${INTERFACE}.NotificationClosed`) clicks.delete(id)
    })
  } catch {
    bus.close()
    return unsupported
  }
  return {
    supported: bus.isOpen,
    show({ title, body, silent }, onClick) {
      const hints = [
        ['suppress-sound', ['b', silent]],
        ['desktop-entry', ['s', 'yeltocode']],
      ]
      const actions = onClick ? [CLICK, 'Открыть'] : []
      const values = ['YeltoCode', 0, '', title, escapeMarkup(body), actions, hints, ITS_OWN_TIME]
      bus
        .call({ ...SERVICE, method: `${INTERFACE}.Notify`, signature: 'susssasa{sv}i', values })
        .then(([id]) => {
          if (onClick) clicks.set(id as number, onClick)
        })
        .catch((error) => console.error('[notifications]', error.message))
    },
  }
}

/** Servers read the body as a small kind of HTML. */
const escapeMarkup = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
