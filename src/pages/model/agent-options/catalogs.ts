import { useCallback, useEffect } from 'react'
import { create } from 'zustand'
import { knows } from '#pages/kit/system'
import { messageOf } from '#shared/base'
import {
  MODEL_PROVIDERS,
  type ModelCatalog,
  type ModelOption,
  type ModelProvider,
  modelsFor,
} from '#shared/programs/harness'

/** A program gets new models rarely; a window that comes back after a while asks again. */
const FOCUS_REFRESH_MS = 20 * 60_000

interface ModelStore {
  catalogs: Partial<Record<string, ModelCatalog>>
  loading: Partial<Record<string, boolean>>
}

export const useModelStore = create<ModelStore>()(() => ({ catalogs: {}, loading: {} }))

const inFlight = new Map<ModelProvider, Promise<void>>()
const refreshedAt = new Map<ModelProvider, number>()

const setLoading = (provider: ModelProvider, on: boolean) =>
  useModelStore.setState(({ loading }) => ({ loading: { ...loading, [provider]: on } }))

async function load(provider: ModelProvider, force: boolean): Promise<ModelCatalog> {
  try {
    return await yelto.modelsList(provider, force)
  } catch (error) {
    const kept = useModelStore.getState().catalogs[provider]
    return {
      ...kept,
      models: kept?.models ?? modelsFor(provider),
      source: 'cache',
      checkedAt: Date.now(),
      error: messageOf(error),
    }
  }
}

/** Settles when the store holds the new list; never fails. */
export function refreshModels(provider: ModelProvider, force = false): Promise<void> {
  const running = inFlight.get(provider)
  if (running) return running
  if (!knows('modelsList')) return Promise.resolve()
  refreshedAt.set(provider, Date.now())
  setLoading(provider, true)
  const request = load(provider, force).then((catalog) => {
    useModelStore.setState(({ catalogs }) => ({ catalogs: { ...catalogs, [provider]: catalog } }))
    setLoading(provider, false)
    inFlight.delete(provider)
  })
  inFlight.set(provider, request)
  return request
}

/** The models that a picker offers for a kind of pane; a selected one is always among them. */
export function useModelCatalogs(
  provider?: ModelProvider,
  { enabled = true }: { enabled?: boolean } = {},
): (kind: string, selected?: string) => readonly ModelOption[] {
  const catalogs = useModelStore((store) => store.catalogs)

  useEffect(() => {
    if (!enabled) return
    const wanted = provider ? [provider] : MODEL_PROVIDERS
    if (!document.hidden) for (const each of wanted) void refreshModels(each)
    const onFocus = () => {
      for (const each of wanted) {
        if (Date.now() - (refreshedAt.get(each) ?? 0) >= FOCUS_REFRESH_MS) void refreshModels(each)
      }
    }
    addEventListener('focus', onFocus)
    return () => removeEventListener('focus', onFocus)
  }, [provider, enabled])

  return useCallback(
    (kind, selected) => {
      const models = catalogs[kind]?.models ?? modelsFor(kind)
      if (!selected || models.some(({ value }) => value === selected)) return models
      return [...models, { value: selected, label: selected, title: 'Выбранная модель (нет в текущем списке CLI)' }]
    },
    [catalogs],
  )
}
