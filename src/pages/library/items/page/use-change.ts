import { useState } from 'react'
import { useTellWhenGone } from '#pages/kit/ui'
import type { CatalogItem } from '#shared/library/items'
import { itemName, needsRestart } from '../catalog/item.ts'
import { type ChangedPlace, claudePanes, liveOnly } from '../panes/claude-panes.ts'
import type { McpRestartProps } from '../panes/mcp-restart.tsx'
import { reloadNote, reloadPluginsIn } from '../panes/reload-plugins.ts'

type Restart = Omit<McpRestartProps, 'onClose'>

/** Brings running agents up to date after an item was installed or removed. */
export function useChange(refreshInstalled: () => Promise<void>, tell: (text: string) => void) {
  const [restart, setRestart] = useState<Restart>()
  const tellWhenGone = useTellWhenGone()

  function offer(next: Restart) {
    setRestart(next)
    const { itemName, kind, panes } = next
    const titles = panes.map(({ title }) => `«${title}»`).join(', ')
    const aim = kind === 'install' ? 'подключить' : 'отключить'
    if (titles) tellWhenGone(`Чтобы ${aim} «${itemName}», осталось перезапустить терминалы: ${titles}.`)
  }

  async function onChanged(kind: Restart['kind'], item: CatalogItem, place: ChangedPlace) {
    await refreshInstalled()
    const name = itemName(item)
    if (needsRestart(item)) {
      offer({ itemName: name, kind, panes: await liveOnly(claudePanes(place)) })
      return
    }
    const note = `«${name}» ${kind === 'install' ? 'установлено.' : 'удалено.'}`
    try {
      const outcome = await reloadPluginsIn(place)
      const told = `${note} ${reloadNote(outcome, kind)}`.trim()
      tell(told)
      if (outcome.busy.length > 0) tellWhenGone(told)
    } catch (error) {
      console.error('[library] скиллы в терминалах не перечитаны:', error)
      tell(note)
    }
  }

  /** Servers were added for all projects: Claude Code reads their list only when it starts. */
  async function offerRestart(names: readonly string[]) {
    if (names.length === 0) return
    const panes = await liveOnly(claudePanes({ scope: 'user' }))
    if (panes.length > 0) offer({ itemName: names.join('», «'), kind: 'install', panes })
  }

  return { restart, onChanged, offerRestart, closeRestart: () => setRestart(undefined) }
}
