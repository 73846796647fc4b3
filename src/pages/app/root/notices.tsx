import { useEffect, useState } from 'react'
import { holdWindow } from '#pages/kit/system'
import { Notice, Progress } from '#pages/kit/ui'
import { useSettingsStore } from '#pages/model/settings'
import type { Boot } from './boot.ts'

/** Tells that the user's work or settings could not be written, until they are. */
export function PersistenceNotice() {
  const [stateError, setStateError] = useState<string | null>(null)
  const [retrying, setRetrying] = useState(false)
  const settingsError = useSettingsStore(({ saveError }) => saveError)

  useEffect(() => yelto.onStateSaveResult(setStateError), [])

  // The application asks the user before it ends.
  useEffect(() => (stateError ? holdWindow(() => true) : undefined), [stateError])

  async function retry() {
    setRetrying(true)
    // What goes wrong again arrives as the next notice.
    await Promise.allSettled([
      stateError && yelto.retryStateSave(),
      settingsError && useSettingsStore.getState().flush(),
    ])
    setRetrying(false)
  }

  if (!stateError && !settingsError) return null
  return (
    <div className="page-notice">
      <Notice
        kind="fail"
        action={{ label: retrying ? 'Сохраняем…' : 'Повторить сохранение', disabled: retrying, run: retry }}
      >
        {[stateError, settingsError].filter(Boolean).join('\n')}
      </Notice>
    </div>
  )
}

/** In the place of the screen until there is one. */
export const Loading = ({ boot }: { boot: Boot }) => (
  <main className="page-loading">
    {boot.error ? (
      <Notice kind="fail" action={{ label: 'Повторить загрузку', run: boot.retry }}>
        {boot.error}
      </Notice>
    ) : (
      <Progress>Загрузка…</Progress>
    )}
  </main>
)
