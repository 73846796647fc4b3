import { lazyView } from '#pages/kit/ui'
import { showCodeScreen } from '#pages/model/modes'
import type { PagePart } from '#pages/model/parts'
import { useStore } from '#pages/model/workspaces'

export const libraryPart: PagePart = {
  screens: { library: lazyView(async () => (await import('./page/library-view.tsx')).LibraryView) },
  settingsPages: { plugins: lazyView(async () => (await import('./settings/plugins-page.tsx')).PluginsPage) },
  actions: {
    library() {
      showCodeScreen()
      useStore.getState().openLibrary()
    },
  },
}
