import { NEW_ARRIVAL_CATEGORIES, NEW_ARRIVAL_MARKETPLACES } from '@marwinto/shared/vocabulary';
import {
  Button,
  Field,
  Fields,
  FormPart,
  leadFieldsToCorner,
  Messages,
  Notice,
  OfferedNames,
  PanelBody,
  PanelHeader,
  Place,
  Settle,
  Toolbar,
  Total,
} from '../controls/index.ts';
import { MediaImages } from '../images/index.ts';
import { DeskMessages, useStore } from '../state/index.ts';
import { type ArrivalDraft, type Arrivals, problemOf } from './arrivals.ts';

export interface ArrivalFormProps {
  readonly arrivals: Arrivals;
  readonly draft: ArrivalDraft;
}

/** A post as it is written: pictures first. */
export function ArrivalForm({ arrivals, draft }: ArrivalFormProps) {
  const { isBusy } = useStore(arrivals.desk.store);
  const { title, description, marketplace, category, shopAddress, images, lostPicture } = draft;
  const heading = draft.id ? '编辑新款' : '发布新款';
  return (
    <Place label={heading} surface="workspace" onKeyDown={leadFieldsToCorner}>
      <PanelHeader title={heading} />
      <PanelBody>
        <FormPart title="图片" notes={<p>1 到 3 张</p>}>
          <MediaImages
            scope="new-arrival"
            images={images}
            busy={isBusy}
            setBusy={arrivals.desk.setBusy}
            onChange={(next) => arrivals.edit({ images: next })}
            onError={arrivals.desk.setError}
            onLost={(reason) => arrivals.edit({ lostPicture: reason })}
          />
        </FormPart>
        <FormPart title="介绍">
          <Fields>
            <Field label="标题" wide>
              <input
                // biome-ignore lint/a11y/noAutofocus: the button that was pressed asks for it.
                autoFocus
                maxLength={200}
                value={title}
                onChange={(event) => arrivals.edit({ title: event.target.value })}
              />
            </Field>
            <Field label="描述" wide>
              <textarea
                rows={4}
                maxLength={500}
                value={description}
                onChange={(event) => arrivals.edit({ description: event.target.value })}
              />
            </Field>
          </Fields>
        </FormPart>
        <FormPart title="店铺">
          <Fields>
            <Field label="市场" size="m">
              <input
                list="arrival-marketplaces"
                maxLength={100}
                value={marketplace}
                onChange={(event) => arrivals.edit({ marketplace: event.target.value })}
              />
            </Field>
            <Field label="分类" size="m">
              <input
                list="arrival-categories"
                maxLength={50}
                value={category}
                onChange={(event) => arrivals.edit({ category: event.target.value })}
              />
            </Field>
            <Field label="店铺地址" wide>
              <input
                maxLength={200}
                value={shopAddress}
                onChange={(event) => arrivals.edit({ shopAddress: event.target.value })}
              />
            </Field>
          </Fields>
          <OfferedNames id="arrival-marketplaces" names={NEW_ARRIVAL_MARKETPLACES} />
          <OfferedNames id="arrival-categories" names={NEW_ARRIVAL_CATEGORIES} />
        </FormPart>
      </PanelBody>
      <Messages>
        {lostPicture && (
          <Notice tone="error">
            <p>{`有一张图片没有加上：${lostPicture}`}</p>
            <Button size="sm" onClick={() => arrivals.edit({ lostPicture: '' })}>
              不要这张
            </Button>
          </Notice>
        )}
        <DeskMessages desk={arrivals.desk} />
      </Messages>
    </Place>
  );
}

export function ArrivalFormFoot({
  arrivals,
  draft,
  onCancel,
}: ArrivalFormProps & { readonly onCancel: () => void }) {
  const { isChanged } = useStore(arrivals.store);
  const { isBusy } = useStore(arrivals.desk.store);
  return (
    <Settle
      label="发布"
      rows={1}
      total={
        <Total
          size="s"
          label={isChanged ? '有修改未发布' : draft.id ? '没有修改' : '新款'}
          action={draft.id ? '保存新款' : '发布新款'}
          isWaiting={Boolean(draft.lostPicture || problemOf(draft))}
          onClick={() => void arrivals.publish()}
        />
      }
    >
      <Toolbar>
        <Button data-back disabled={isBusy} onClick={onCancel}>
          取消
        </Button>
      </Toolbar>
    </Settle>
  );
}
