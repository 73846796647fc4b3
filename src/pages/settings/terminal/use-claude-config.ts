import { useEffect, useRef, useState } from 'react'

/** What can be changed in Claude Code's own settings file; an empty text: not set there. */
export interface ClaudeConfig {
  exists: boolean
  path: string
  model: string
  permissionMode: string
  effortLevel: string
  theme: string
}

export type ClaudeConfigPatch = Partial<Omit<ClaudeConfig, 'exists' | 'path'>>

const load = () => globalThis.yelto.claudeConfigLoad?.() as Promise<ClaudeConfig>
const store = (patch: ClaudeConfigPatch) => globalThis.yelto.claudeConfigSave?.(patch) as Promise<ClaudeConfig>

const reasonOf = (failure: unknown, otherwise: string): string =>
  (failure instanceof Error && failure.message) || otherwise

export function useClaudeConfig() {
  const [config, setConfig] = useState<ClaudeConfig>()
  const [loadError, setLoadError] = useState('')
  const [saveError, setSaveError] = useState('')
  const [saving, setSaving] = useState(false)
  /** Only the newest save tells how things stand. */
  const saves = useRef(0)

  useEffect(() => {
    load().then(setConfig, (failure) => setLoadError(reasonOf(failure, 'не удалось прочитать конфиг')))
  }, [])

  async function save(patch: ClaudeConfigPatch): Promise<void> {
    const number = ++saves.current
    const newest = () => number === saves.current
    setConfig((shown) => shown && { ...shown, ...patch })
    setSaving(true)
    setSaveError('')
    try {
      const saved = await store(patch)
      if (newest()) setConfig(saved)
    } catch (failure) {
      setSaveError(reasonOf(failure, 'не удалось сохранить'))
      // The view shows what the file holds; when it can't be read either, the message above says enough.
      await load().then(setConfig, () => {})
    } finally {
      if (newest()) setSaving(false)
    }
  }

  return { config, loadError, saveError, saving, save }
}
