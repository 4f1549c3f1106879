import { scenes } from 'virtual:scenes';
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { WindowFrame } from '../controls/index.ts';
import type { Answer, FakeDesktop } from './fake-desktop.ts';
import { connectScene, ShownScene } from './show-scene.tsx';

declare global {
  /** Asks the test itself for an answer. */
  var askTest: Answer;
  var fakeDesktop: FakeDesktop;
  var sceneNames: readonly string[];
  /** Puts another scene in place of this one, without the time and the cleanliness of a new page. */
  var changeScene: (name: string) => void;
}

const query = new URLSearchParams(location.search);
const answeredByTest = query.get('answers')?.split(',') ?? [];
let root: Root | undefined;

globalThis.sceneNames = Object.keys(scenes);
globalThis.changeScene = (name) => {
  const scene = scenes[name];
  const place = document.getElementById('root');
  if (!scene || !place) throw new Error(`There is no scene "${name}"`);
  root?.unmount();
  root = createRoot(place);
  globalThis.fakeDesktop = connectScene(scene, (operation) =>
    answeredByTest.includes(operation) ? askTest : undefined,
  );
  const shown = <ShownScene scene={scene} />;
  flushSync(() => root?.render(scene.frame === 'window' ? shown : <WindowFrame>{shown}</WindowFrame>));
};
changeScene(query.get('scene') ?? '');
