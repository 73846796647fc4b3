// Every window loads the same page; the fragment of its address tells what it is.

const POPOUT = /[#&]popout=([^&]+)/
const NOTIFY = /[#&]notify(?:$|[&=])/
const SHOT = /[#&]shot=(-?\d+)/

/** The workspace of a window that shows only that one. */
export function getPopoutWorkspaceId(): string | null {
  const id = POPOUT.exec(location.hash)?.[1]
  return id === undefined ? null : decodeURIComponent(id)
}

export const isPopoutWindow = (): boolean => getPopoutWorkspaceId() !== null

export const isNotifyWindow = (): boolean => NOTIFY.test(location.hash)

/** The display that a screenshot overlay covers. */
export function getShotDisplayId(): number | null {
  const id = Number(SHOT.exec(location.hash)?.[1] ?? Number.NaN)
  return Number.isFinite(id) ? id : null
}

export const isShotWindow = (): boolean => getShotDisplayId() !== null
