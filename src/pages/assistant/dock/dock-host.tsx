import { useEffect } from 'react'
import { useChromeStore, useSettingsOpen } from '#pages/model/modes'
import { useStore } from '#pages/model/workspaces'
import { bargeIn, hearCommands, listen } from '#pages/voice'
import { YeltDock } from './dock.tsx'
import { YeltPill } from './pill.tsx'
import { openYeltChat, useYeltChat } from './store.ts'
import { fillsMain, modeHere, useFloatingDock } from './visibility.ts'

/** Decides where the dock stands, and connects its store to the main process. */
export function DockHost() {
  const mode = useChromeStore(modeHere)
  const main = useChromeStore(fillsMain)
  const settings = useSettingsOpen(({ open }) => open)
  const { floating } = useFloatingDock()
  const poppedOut = useStore((store) => store.poppedOut)
  const ended = useYeltChat(({ run }) => (run && !run.busy && !run.awaitingConfirm ? run.planId : undefined))
  const visible = (main || (mode === 'code' && floating)) && !settings

  useEffect(() => yelto.onOpenYeltAgent(openYeltChat), [])
  useEffect(() => yelto.onYeltEvent((event) => useYeltChat.getState().onEvent(event)), [])
  // A window that has closed may have left something under way, which waits for the end of this one's own command.
  // biome-ignore lint/correctness/useExhaustiveDependencies: that is when to look
  useEffect(() => void useYeltChat.getState().resume(), [poppedOut, ended])
  useEffect(() => {
    const { submit, notifyError } = useYeltChat.getState()
    const hear = hearCommands((command, workspaceId) => void submit(command, 'voice', workspaceId))
    const endings = [listen(notifyError), hear, bargeIn]
    return () => {
      for (const end of endings) end()
    }
  }, [])
  useEffect(() => {
    if (mode !== 'code') useFloatingDock.setState({ floating: false })
  }, [mode])
  useEffect(() => {
    useYeltChat.setState({ open: visible })
    if (visible) useYeltChat.getState().ack()
  }, [visible])

  if (!visible) return <YeltPill />
  return main ? null : <YeltDock />
}
