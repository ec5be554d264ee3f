/** A picture of the open folder, in the editors' place. */
import './picture.css';
import { useEffect, useState } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { onFreeEscape } from '../../../ui/escape.ts';
import { isInEditors } from '../../editor/page/hands.ts';
import { folder } from '../../workspace/page/folder.ts';
import { dirname, isSamePath, relativePath } from '../../workspace/paths.ts';
import { hidePicture, picture } from './pictures.ts';

export function PictureView() {
  const path = picture.value;
  const name = relativePath(folder.value, path);
  const [origin, setOrigin] = useState('');
  const [size, setSize] = useState('');
  /** At an address that it knows, the engine shows what stood there before. */
  const [look, setLook] = useState(0);
  useEffect(() => {
    void desktopIDE.serveFolder({}).then((answer) => answer.ok && setOrigin(answer.origin));
    return onFreeEscape(() => (isInEditors() ? false : hidePicture()));
  }, []);
  // Who runs a script again and again looks here for what it has drawn.
  useEffect(
    () =>
      desktopIDE.onFilesChanged(({ folders }) => {
        if (folders.some((changed) => isSamePath(changed, dirname(path)))) setLook(Date.now());
      }),
    [path],
  );
  return (
    <figure class="picture">
      {origin && (
        <img
          src={`${origin}/${name.split('/').map(encodeURIComponent).join('/')}?${look}`}
          alt={name}
          onError={() => setSize(' · It cannot be shown')}
          onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
            setSize(` · ${naturalWidth} × ${naturalHeight}`)
          }
        />
      )}
      <figcaption>
        {name}
        {size}
      </figcaption>
    </figure>
  );
}
