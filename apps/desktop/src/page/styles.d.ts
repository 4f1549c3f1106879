/// <reference types="vite/types/importMeta.d.ts" />

declare module '*.module.css' {
  const names: Readonly<Record<string, string>>;
  export default names;
}

declare module '*.css';

declare module 'virtual:scenes' {
  export const scenes: import('./testing/scene.ts').Scenes;
}

declare module '*.svg' {
  const address: string;
  export default address;
}
