/** The notes are one value of the extension's storage, so its pages and its tool see the same. */
export const readNotes = async (yelto) => (await yelto.storage.get('notes')) ?? []

export async function addNote(yelto, text) {
  const notes = [...(await readNotes(yelto)), text]
  await yelto.storage.set('notes', notes)
  return notes
}
