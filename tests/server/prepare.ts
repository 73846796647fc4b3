import { images, whyNoDocker } from './engine.ts'

/** Before the test files: side by side, each would make the images for itself. */
export default () => {
  if (!whyNoDocker()) images()
}
