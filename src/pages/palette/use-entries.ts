import { useEffect, useMemo, useState } from 'react'
import { useActivityTexts, useAgentActivity } from '#pages/harness'
import { getPopoutWorkspaceId } from '#pages/kit/system'
import { openSettings, useChromeStore } from '#pages/model/modes'
import { activePaneId } from '#pages/model/records'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { useExtensions } from '#pages/workspaces/chrome'
import { generalActions, workspaceActions } from './action-entries.ts'
import type { PaletteEntry } from './entry.ts'
import { neighbours } from './neighbours.ts'
import {
  conversationEntries,
  extensionEntries,
  paneEntries,
  promptEntries,
  type SavedPrompt,
  waitingEntries,
  workspaceEntries,
} from './places.ts'

function usePrompts(): readonly SavedPrompt[] {
  const [prompts, setPrompts] = useState<readonly SavedPrompt[]>([])
  useEffect(() => {
    let gone = false
    globalThis.yelto?.promptsList?.().then(
      (answer) => !gone && Array.isArray(answer) && setPrompts(answer),
      () => {}, // The palette works without them.
    )
    return () => {
      gone = true
    }
  }, [])
  return prompts
}

/** Everything that can be reached from this window, as it is at this moment. */
export function useEntries(): PaletteEntry[] {
  const workspaces = useStore((store) => store.workspaces)
  const shownId = useStore(({ screen, activeWorkspaceId }) => (screen === 'workspace' ? activeWorkspaceId : undefined))
  const sidebarHidden = useChromeStore((chrome) => chrome.sidebarHidden)
  const hotkeys = useSettingsStore(({ settings }) => settings.hotkeys)
  const hotkeysEnabled = useSettingsStore(({ settings }) => settings.hotkeysEnabled)
  const activity = useAgentActivity()
  const waiting = useMemo(() => activity.filter(({ status }) => status === 'waiting'), [activity])
  const texts = useActivityTexts(waiting)
  const prompts = usePrompts()
  const extensions = useExtensions()

  return useMemo(() => {
    const popoutId = getPopoutWorkspaceId()
    const currentId = popoutId ?? shownId
    const workspace = workspaces.find(({ id, archived }) => id === currentId && !archived)
    const actions = {
      workspace,
      popout: popoutId !== null,
      sidebarHidden,
      settings: { hotkeys, hotkeysEnabled },
    }
    const { conversations } = neighbours
    return [
      ...waitingEntries(waiting, texts, currentId),
      ...paneEntries(workspaces, new Set(waiting.map(({ pane }) => pane.id))),
      ...workspaceEntries(workspaces, currentId),
      ...promptEntries(prompts, workspace && activePaneId(workspace)),
      ...workspaceActions(actions),
      ...(workspace && conversations ? conversationEntries(conversations, workspace) : []),
      ...generalActions(actions),
      ...extensionEntries(extensions, () => openSettings('extensions')),
    ]
  }, [workspaces, shownId, sidebarHidden, hotkeys, hotkeysEnabled, waiting, texts, prompts, extensions])
}
