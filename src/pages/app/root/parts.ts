import { initToasts } from '#pages/community'
import { connectHarness, harnessPart } from '#pages/harness'
import { noticesPart, sounds } from '#pages/notices'
import {
  CommandPaletteHost,
  connectActions,
  HotkeyHost,
  quickActionOffered,
  quickWorkspaceAction,
  viewsOf,
} from '#pages/palette'
import { hasSettingsPage, Onboarding, SettingsView } from '#pages/settings'
import { connectTerminalNeighbours, initUiScale, PaneCopyBadge, paneActions, SoundPicker } from '#pages/terminal'
import { ErrorBoundary, gotoPane } from '#pages/workspaces/chrome'
import { initAttention, MainCanvasView, offeredKinds, requestTransfer, TransferHost } from '#pages/workspaces/views'
import type { PagePart } from './page-part.ts'

/** Everything that the page consists of, a row for each subsystem: what has no row has no place in the page. */
export const PARTS: readonly PagePart[] = [
  // Workspaces
  {
    screens: { canvas: MainCanvasView },
    watchers: [initAttention],
    layers: [{ View: TransferHost, popout: true }],
    views: { ErrorBoundary, gotoPane, requestTransfer },
  },
  // Terminals
  {
    watchers: [initUiScale],
    views: { paneActions, PaneCopyBadge, SoundPicker },
  },
  harnessPart,
  noticesPart,
  // Actions, their hotkeys and the command palette
  {
    serves: ['palette'],
    frame: { quickActionOffered, quickAction: quickWorkspaceAction },
    layers: [
      { View: HotkeyHost, popout: true },
      { View: CommandPaletteHost, popout: true },
    ],
  },
  // Community and achievements
  { watchers: [initToasts] },
  // Settings
  { SettingsScreen: SettingsView, Onboarding, frame: { hasSettingsPage } },
]

connectTerminalNeighbours({ sounds, hasBrowser: () => offeredKinds().includes('browser') })
connectHarness({ views: viewsOf(PARTS) })
connectActions({ views: viewsOf(PARTS) })
