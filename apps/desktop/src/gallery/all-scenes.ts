import type { Scene, Scenes } from '../page/testing/scene.ts';

const files = import.meta.glob<{ readonly scenes: Scenes }>('../page/**/*.scenes.tsx', { eager: true });

/** The scenes of each file, by its place in the page. */
export const sceneGroups: Readonly<Record<string, Scenes>> = Object.fromEntries(
  Object.entries(files).map(([path, { scenes }]) => [
    path.replace(/^\.\.\/page\/|\.scenes\.tsx$/g, ''),
    scenes,
  ]),
);

/** All of them, by the place of the file and the name of the scene. */
export const scenes: Scenes = Object.fromEntries(
  Object.entries(sceneGroups).flatMap(([group, members]) =>
    Object.entries(members).map(([name, scene]): [string, Scene] => [`${group}/${name}`, scene]),
  ),
);
