import { create } from 'zustand'
import { defaultShotHotkey, platformId } from '#pages/kit/system'
import { messageOf, serialQueue } from '#shared/base'
import { type AppSettings, defaults } from '#shared/programs/settings'

/** What views see until the settings have been loaded. */
const RENDERER_DEFAULTS: AppSettings = { ...defaults, shotHotkey: defaultShotHotkey(platformId()) }

/** Typing and dragging give one save, of the changed keys only. */
const DEBOUNCE_MS = 400
/** A disk may be full for a while. */
const RETRY_MS = 10_000

type Change = Partial<AppSettings>

interface SettingsState {
  settings: AppSettings
  loaded: boolean
  /** The last failure to save, for the user; null once a save succeeds. */
  saveError: string | null
  /** Fails with the reason, so that the caller can offer another try. */
  load(): Promise<void>
  /** Holds in the page at once and reaches the main process and the other windows a moment later. */
  update(change: Change): void
  /** Settles when every change made so far has been answered, and fails when its save does. */
  flush(): Promise<void>
}

let timer: ReturnType<typeof setTimeout> | undefined
/** Changed and not yet sent. */
let pending: Change = {}
/** Changes whose saves wait for the answer to an earlier one, oldest first. */
const queued = new Set<Change>()
/** The save that the main process has not answered. */
let underWay: Change = {}
/** What another window has changed since this one began to load. */
let told: AppSettings | undefined
/** The last of the saves, which run one after another. */
const saves = serialQueue()
/** Tells a failure whether the user has gone on meanwhile. */
let editRevision = 0
/** By key: the revision of its last change. */
const editedAt = new Map<string, number>()

/** The main process trims texts; what the user is typing must not lose its blanks. */
const typedText = (change: Change): Change =>
  Object.fromEntries(Object.entries(change).filter(([, value]) => typeof value === 'string'))

/** What the main process has, together with all that it hasn't heard or answered yet. */
const withOwn = (saved: AppSettings): AppSettings => Object.assign({}, saved, underWay, ...queued, pending)

async function save(change: Change, revision: number): Promise<void> {
  underWay = change
  try {
    const answer = await yelto.settingsSave(change)
    if (!answer) throw new Error('Нет связи с приложением')
    underWay = {}
    useSettingsStore.setState({ settings: withOwn({ ...answer, ...typedText(change) }), saveError: null })
  } catch (error) {
    underWay = {}
    // A key that was changed again has its newer value pending, or already in a later save.
    const unsaved = Object.entries(change).filter(([key]) => editedAt.get(key)! <= revision)
    pending = { ...Object.fromEntries(unsaved), ...pending }
    persistIn(RETRY_MS)
    const reason = messageOf(error)
    useSettingsStore.setState({ saveError: `Настройки не сохранены. ${reason}` })
    throw error
  }
}

function takePending(): Change {
  clearTimeout(timer)
  const change = pending
  pending = {}
  return change
}

function persistPending(): Promise<void> {
  const change = takePending()
  if (Object.keys(change).length === 0) return saves.outcome()
  const revision = editRevision
  queued.add(change)
  return saves.run(async () => {
    if (queued.delete(change)) await save(change, revision)
  })
}

function persistIn(ms: number): void {
  clearTimeout(timer)
  timer = setTimeout(() => {
    persistPending().catch((error) => console.error('[settings] сохранение не удалось:', error))
  }, ms)
}

export const useSettingsStore = create<SettingsState>()((set) => ({
  settings: RENDERER_DEFAULTS,
  loaded: false,
  saveError: null,
  async load() {
    told = undefined
    try {
      const stored = await yelto.settingsLoad()
      if (!stored) throw new Error('Нет связи с приложением')
      set({ settings: withOwn(told ?? stored), loaded: true })
    } catch (error) {
      set({ loaded: false })
      throw error
    }
  },
  update(change) {
    editRevision++
    for (const key of Object.keys(change)) editedAt.set(key, editRevision)
    pending = { ...pending, ...change }
    set(({ settings }) => ({ settings: { ...settings, ...change } }))
    persistIn(DEBOUNCE_MS)
  },
  flush: persistPending,
}))

/** Terminal views are built anew when this changes: only an opaque one may skip blending. */
export const usePaneAlphaKey = (): 'alpha' | 'opaque' =>
  useSettingsStore(({ settings }) => ((settings.paneOpacity ?? 1) < 1 ? 'alpha' : 'opaque'))

function saveBeforeLeaving(): void {
  // A page that is closing can't wait for an earlier answer; the main process keeps the order of what it receives.
  const change: Change = Object.assign({}, ...queued, takePending())
  queued.clear()
  if (Object.keys(change).length > 0) save(change, editRevision).catch(() => {})
}

/** Takes over what other windows change, and saves the last change when the page goes. Returns what ends both. */
export function followSettings(): () => void {
  const end = yelto.onSettingsChanged((settings) => {
    told = settings
    useSettingsStore.setState({ settings: withOwn(settings) })
  })
  addEventListener('pagehide', saveBeforeLeaving)
  return () => {
    end?.()
    removeEventListener('pagehide', saveBeforeLeaving)
  }
}
