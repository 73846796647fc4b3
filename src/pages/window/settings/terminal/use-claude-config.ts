import { useRef, useState } from 'react'
import { messageOf } from '#shared/base'
import type { ClaudeConfig, ClaudeConfigPatch } from '#shared/programs/settings'

export const loadClaudeConfig = () => yelto.claudeConfigLoad()
const store = (patch: ClaudeConfigPatch) => yelto.claudeConfigSave(patch)

/** The file as it was loaded, and then as each change leaves it. */
export function useClaudeConfig(loaded: ClaudeConfig) {
  const [config, setConfig] = useState(loaded)
  const [saveError, setSaveError] = useState('')
  const [saving, setSaving] = useState(false)
  /** Only the newest save tells how things stand. */
  const saves = useRef(0)

  async function save(patch: ClaudeConfigPatch): Promise<void> {
    const number = ++saves.current
    const newest = () => number === saves.current
    setConfig((shown) => ({ ...shown, ...patch }))
    setSaving(true)
    setSaveError('')
    try {
      const saved = await store(patch)
      if (newest()) setConfig(saved)
    } catch (failure) {
      setSaveError(messageOf(failure) || 'не удалось сохранить')
      // The view shows what the file holds; when it can't be read either, the message above says enough.
      await loadClaudeConfig().then(setConfig, () => {})
    } finally {
      if (newest()) setSaving(false)
    }
  }

  return { config, saveError, saving, save }
}
