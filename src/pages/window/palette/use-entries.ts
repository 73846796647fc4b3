import { useEffect, useMemo, useState } from 'react'
import { isPopoutWindow } from '#pages/kit/system'
import { useThreads } from '#pages/model/chats'
import { useExtensions } from '#pages/model/extensions'
import { useChromeStore } from '#pages/model/modes'
import { usePage } from '#pages/model/parts'
import { useSettingsStore } from '#pages/model/settings'
import { useActivityTexts, useAgentActivity } from '#pages/model/statuses'
import { useShownWorkspaceId, useStore } from '#pages/model/workspaces'
import type { SavedPrompt } from '#shared/library/items'
import { generalActions, workspaceActions } from './action-entries.ts'
import type { PaletteEntry } from './entry.ts'
import {
  chatEntries,
  extensionEntries,
  paneEntries,
  promptEntries,
  sessionEntries,
  waitingEntries,
  workspaceEntries,
} from './places.ts'

function usePrompts(): readonly SavedPrompt[] {
  const [prompts, setPrompts] = useState<readonly SavedPrompt[]>([])
  useEffect(() => {
    let gone = false
    yelto.promptsList().then(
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
  const page = usePage()
  const workspaces = useStore((store) => store.workspaces)
  const shownId = useShownWorkspaceId()
  const onScreen = useStore(({ screen }) => screen === 'workspace')
  const sidebarHidden = useChromeStore((chrome) => chrome.sidebarHidden)
  const hotkeys = useSettingsStore(({ settings }) => settings.hotkeys)
  const hotkeysEnabled = useSettingsStore(({ settings }) => settings.hotkeysEnabled)
  const activity = useAgentActivity()
  const waiting = useMemo(() => activity.filter(({ status }) => status === 'waiting'), [activity])
  const texts = useActivityTexts(waiting)
  const prompts = usePrompts()
  const extensions = useExtensions()
  const chats = useThreads(({ threads }) => threads)

  return useMemo(() => {
    const currentId = onScreen ? shownId : undefined
    const workspace = workspaces.find(({ id, archived }) => id === currentId && !archived)
    const actions = {
      page,
      workspace,
      popout: isPopoutWindow(),
      sidebarHidden,
      settings: { hotkeys, hotkeysEnabled },
    }
    return [
      ...waitingEntries(waiting, texts, currentId),
      ...paneEntries(workspaces, new Set(waiting.map(({ pane }) => pane.id))),
      ...workspaceEntries(workspaces, currentId),
      ...promptEntries(prompts, workspace),
      ...(workspace ? sessionEntries(workspace) : []),
      ...chatEntries(chats),
      ...workspaceActions(actions),
      ...generalActions(actions),
      ...extensionEntries(extensions),
    ]
  }, [
    page,
    workspaces,
    shownId,
    onScreen,
    sidebarHidden,
    hotkeys,
    hotkeysEnabled,
    waiting,
    texts,
    prompts,
    extensions,
    chats,
  ])
}
