import { useChromeStore } from '#pages/model/modes'
import type { PagePart } from '#pages/model/parts'
import { CommandPaletteHost } from './command-palette.tsx'
import { HotkeyHost } from './hotkey-host.tsx'
import { SearchButton } from './search-button.tsx'

function togglePalette(): void {
  const { paletteOpen, openPalette, closePalette } = useChromeStore.getState()
  if (paletteOpen) closePalette()
  else openPalette()
}

export const palettePart: PagePart = {
  layers: {
    hotkeys: { View: HotkeyHost, popout: true },
    // Not loaded on demand: what is typed right after its hotkey would go to the terminal meanwhile.
    palette: { View: CommandPaletteHost, popout: true },
  },
  sidebarSections: { search: { order: 0, shownIn: ['code', 'agent', 'chat'], View: SearchButton } },
  actions: { palette: togglePalette },
}
