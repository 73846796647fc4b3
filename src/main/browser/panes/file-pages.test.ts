import { runInNewContext } from 'node:vm'
import { Window } from 'happy-dom'
import { expect, test, vi } from 'vitest'
import { filePageScript } from './file-pages.ts'

const FILE = 'file:///site/index.html'

test.each([
  [FILE, '<img src="https://cats.example/1.png">', 1],
  [FILE, '<link href="../style.css">', 1],
  [FILE, '<script type="module"></script>', 1],
  [FILE, '<img src="lost.png">', 0],
  ['https://site.example/', '<img src="https://cats.example/1.png">', 0],
])('%s lacks %s, and tells it %i times', (url, html, times) => {
  const window = new Window({ url })
  const { document, location } = window
  document.body.innerHTML = html
  const yeltoPost = vi.fn()
  const addEventListener = window.addEventListener.bind(window)
  runInNewContext(filePageScript.source, { location, URL, addEventListener, yeltoPost })
  for (let attempt = 0; attempt < 2; attempt++)
    document.body.firstElementChild?.dispatchEvent(new window.Event('error'))
  expect(yeltoPost).toHaveBeenCalledTimes(times)
})
