import { addNote, readNotes } from './notes.js'

const yelto = globalThis.yeltoPlugin
const form = document.querySelector('form')
const list = document.querySelector('ul')

function show(notes) {
  list.replaceChildren(
    ...notes.map((text) => {
      const item = document.createElement('li')
      item.textContent = text
      return item
    }),
  )
}

form.addEventListener('submit', async (event) => {
  event.preventDefault()
  const { text } = form.elements
  show(await addNote(yelto, text.value))
  text.value = ''
})
// An agent may have written one meanwhile.
addEventListener('focus', async () => show(await readNotes(yelto)))

document.documentElement.dataset.theme = (await yelto.info()).theme
show(await readNotes(yelto))
