// The thread in which the bots think: on the page's own one, pieces would stand still and terminals wait for a second.

import { type Thought, think } from './thinking.ts'

self.onmessage = ({ data }: MessageEvent<Thought>) => self.postMessage(think(data))
