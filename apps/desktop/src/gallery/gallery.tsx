/*
 * Draws a window whose sidebar lists the scenes by group, with the chosen one beside it. The id in
 * `current` alone decides what is shown: one that `scenes` knows brings up that scene, and the
 * empty string, which stands for no scene, brings up the notebook.
 */
import { Fragment, useState } from 'react';
import {
  Button,
  Panel,
  Pill,
  Sidebar,
  SidebarGroup,
  SidebarItem,
  TopBar,
  WindowFrame,
  Workspace,
} from '../page/controls/index.ts';
import { connectScene, ShownScene } from '../page/testing/show-scene.tsx';
import { sceneGroups, scenes } from './all-scenes.ts';
import styles from './gallery.module.css';
import { Notebook } from './notebook.tsx';
import { changeScheme } from './scheme.ts';

/** Every screen and part in each of its states. The first entry alone has the real application behind it. */
export function Gallery() {
  const [current, setCurrent] = useState('');
  const scene = scenes[current];

  function open(id: string): void {
    const next = scenes[id];
    // Connects the scene before the state changes, so that this is done by the time React renders
    // it.
    if (next) connectScene(next);
    setCurrent(id);
  }

  // SceneView has the id as its key, so choosing another scene mounts a new one and no component
  // state carries over.
  return (
    <WindowFrame>
      <Sidebar label="控件与画面" note="控件与画面">
        <SidebarItem isCurrent={!scene} onClick={() => open('')}>
          本机数据
        </SidebarItem>
        {Object.entries(sceneGroups).map(([group, members]) => (
          <Fragment key={group}>
            <SidebarGroup>{group}</SidebarGroup>
            {Object.keys(members).map((name) => {
              // Must be put together just as the keys in all-scenes.ts are, or `open` finds no
              // scene.
              const id = `${group}/${name}`;
              return (
                <SidebarItem key={id} isCurrent={id === current} onClick={() => open(id)}>
                  {name}
                </SidebarItem>
              );
            })}
          </Fragment>
        ))}
      </Sidebar>
      <TopBar title={current || '本机数据'}>
        <Pill>{scene ? '示例数据' : '真实数据'}</Pill>
        <Button variant="ghost" size="sm" onClick={changeScheme}>
          换深浅
        </Button>
      </TopBar>
      {scene ? <SceneView key={current} id={current} /> : <NotebookView />}
    </WindowFrame>
  );
}

function SceneView({ id }: { readonly id: string }) {
  const scene = scenes[id];
  if (!scene) return null;
  const shown = <ShownScene scene={scene} />;
  // Only a scene framed as a window gets a wrapper; others become direct children of the
  // WindowFrame.
  return scene.frame === 'window' ? <div className={styles.window}>{shown}</div> : shown;
}

function NotebookView() {
  return (
    <Workspace aside="none">
      <Panel label="本机数据" surface="workspace">
        <Notebook />
      </Panel>
    </Workspace>
  );
}
