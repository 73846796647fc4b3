import { addNote } from './notes.js'

/** Runs in a hidden page. Only the handlers that are registered here are ever called. */
export function activate(yelto) {
  /** A page shows over the workspace of a folder that the user has opened to the extension; else in its own window. */
  const openIn = async (open, page) => {
    const [folder] = await yelto.workspace.roots()
    await (folder ? open(page, folder) : yelto.ui.openPage(page))
  }
  yelto.commands.register('open_tab', () => openIn(yelto.ui.openTab, 'notes'))
  yelto.commands.register('open_panel', () => openIn(yelto.ui.openPanel, 'side'))
  yelto.commands.register('clear', () => yelto.storage.delete('notes'))
  yelto.agentTools.register('add_note', async ({ text }) => ({ notes: (await addNote(yelto, text)).length }))
}
