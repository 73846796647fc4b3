import { createStore } from 'zustand'
import { askUser, tellWhy } from '#pages/kit/ui'
import { serialQueue } from '#shared/base'
import { type MemoryList, noteName, sameNote } from '#shared/project/notes'
import { type Draft, draftsOf } from './drafts.ts'

const MAX_NEW_NAME = 80

export interface OpenNote extends Draft {
  name: string
  dirty: boolean
  /** An earlier edit that never reached the disk; the user takes or drops it before he goes on. */
  offered?: Draft
}

interface EditorState {
  list?: MemoryList
  note?: OpenNote
}

/** False when the note was changed outside and the user wants that version kept, or the save is no longer `wanted`. */
async function guardedWrite(root: string, { name, text, base }: OpenNote, wanted: () => boolean): Promise<boolean> {
  // What cannot be read is not what he has opened.
  const onDisk = await yelto.memoryRead(root, name).catch(() => undefined)
  if (!wanted()) return false
  if (onDisk !== base && onDisk !== text) {
    const question = `Заметку «${name}» изменили снаружи (например, агент). Сохранить поверх и потерять её версию?`
    if (!(await askUser({ text: question, confirm: 'Сохранить поверх', danger: true }))) return false
  }
  await yelto.memoryWrite(root, name, text)
  return true
}

/** The notes of one project and the one that is being edited. Agents write the same files at any time. */
export function createNoteEditor(root: string) {
  const store = createStore<EditorState>()(() => ({}))
  const drafts = draftsOf(root)
  const saves = serialQueue()
  let openings = 0

  const current = () => store.getState().note
  function change(patch: Partial<OpenNote>): void {
    const note = current()
    if (note) store.setState({ note: { ...note, ...patch } })
  }

  async function reload(): Promise<void> {
    try {
      store.setState({ list: await yelto.memoryList(root) })
    } catch (error) {
      console.error('[memory] список заметок не прочитан:', error)
    }
  }

  /** Agents may have written since: the user reads what stands there now, unless he is changing it. */
  async function follow(): Promise<void> {
    await reload()
    const note = current()
    if (!note || note.dirty || note.offered) return
    const text = await yelto.memoryRead(root, note.name).catch(() => '')
    // What is gone can still be read here.
    if (text && current() === note) change({ text, base: text })
  }

  async function saveNow(): Promise<boolean> {
    const note = current()
    if (!note?.dirty) return true
    try {
      // Leaving the panel meanwhile has saved a newer text, which this one must not replace.
      if (!(await guardedWrite(root, note, () => !!current()?.dirty))) return false
    } catch (error) {
      tellWhy(`Не удалось сохранить заметку «${note.name}»`)(error)
      return false
    }
    drafts.saved(note.name, note.text)
    if (current()?.name === note.name) change({ base: note.text, dirty: current()?.text !== note.text })
    void reload()
    return true
  }
  /** False when the edit is still unsaved. In turn: a save would take the one before it for a change from outside. */
  const save = () => saves.run(saveNow)

  async function open(wanted: string): Promise<void> {
    const opening = ++openings
    const names = store.getState().list?.notes.map((note) => note.name) ?? []
    const name = names.includes(wanted) ? wanted : (names.find((each) => sameNote(each, wanted)) ?? wanted)
    let text: string
    // Again, when the user has typed on meanwhile.
    do {
      if (!(await save())) return
      try {
        text = await yelto.memoryRead(root, name)
      } catch (error) {
        return tellWhy(`Заметка «${name}» не открывается`)(error)
      }
      if (opening !== openings) return
    } while (current()?.dirty)
    drafts.saved(name, text)
    store.setState({ note: { name, text, base: text, dirty: false, offered: drafts.read(name) } })
  }

  function edit(text: string): void {
    const note = current()
    if (!note) return
    change({ text, dirty: true })
    drafts.keep(note.name, { text, base: note.base })
  }

  return {
    store,
    follow,
    open,
    save,
    edit,

    async init(): Promise<void> {
      try {
        store.setState({ list: await yelto.memoryInit(root) })
      } catch (error) {
        tellWhy('Не удалось создать папку памяти')(error)
      }
    },

    async create(typed: string): Promise<void> {
      const name = [...typed.trim().replace(/[\\/:*?"<>|]/g, '')].slice(0, MAX_NEW_NAME).join('')
      if (!name || !(await save())) return
      try {
        const created = await yelto.memoryCreate(root, name, `# ${noteName(name)}\n\n`)
        await reload()
        await open(created)
      } catch (error) {
        tellWhy(`Не удалось создать заметку «${name}»`)(error)
      }
    },

    async remove(): Promise<void> {
      const name = current()?.name
      if (!name || !(await askUser({ text: `Удалить заметку «${name}»?`, confirm: 'Удалить', danger: true }))) return
      try {
        await yelto.memoryDelete(root, name)
      } catch (error) {
        return tellWhy(`Не удалось удалить заметку «${name}»`)(error)
      }
      drafts.drop(name)
      if (current()?.name === name) store.setState({ note: undefined })
      await reload()
    },

    answerOffer(take: boolean): void {
      const { name, offered } = current() ?? {}
      if (!name || !offered) return
      change({ offered: undefined, ...(take && { ...offered, dirty: true }) })
      if (!take) drafts.drop(name)
    },

    /** The panel or its window goes: saves without questions. A window may stay after all, and its user goes on. */
    leave(): void {
      const note = current()
      if (!note?.dirty) return
      const goOn = (patch: Partial<OpenNote>) => current()?.name === note.name && change(patch)
      change({ dirty: false })
      yelto.memoryRescue(root, note.name, note.text, note.base).then(
        () => {
          drafts.saved(note.name, note.text)
          goOn({ base: note.text })
        },
        (error) => {
          console.error('[memory] правка не записана, она осталась черновиком:', error)
          goOn({ dirty: true })
        },
      )
    },
  }
}

export type NoteEditor = ReturnType<typeof createNoteEditor>
