-- What every program finds in its repository: the system $SYSTEM with the module $ALL, which all programs load,
-- the texts that the kernel shows and the SQL commands that it runs by name.

INSERT INTO SYSTSYST(APPSYSTNAME,SYSTMODIF) VALUES('$SYSTEM','2024-01-01 00:00:00');
INSERT INTO SYSTMODULE(APPSYSTNAME,MODNAME,MODTYPE,LASTMODIFDATE)
VALUES('$SYSTEM','$ALL',0,'2024-01-01 00:00:00');

-- Messages, in French and English. The places of a "%" belong to the kernel.
INSERT INTO APPSTR(APPSYSTNAME,MODNAME,LANGUE,STRNAME,STRTYPE,STRDESC)
WITH MESSAGE(NAME,FRENCH,ENGLISH) AS (VALUES
  ('$BVE','Le référentiel n''a pas la version que ce programme attend.',
   'The repository doesn''t have the version that this program expects.'),
  ('$OOM','Mémoire insuffisante.','Out of memory.'),

  -- A value that a field refuses. The kernel adds the full stop.
  ('$ANSNF','Cette valeur n''existe pas','This value doesn''t exist'),
  ('$ANSIC','Ce caractère n''est pas permis ici','This character isn''t allowed here'),
  ('$ANSNOR','La valeur est hors des limites','The value is out of range'),
  ('$ANSID','Cette date n''existe pas','There is no such date'),
  ('$ANSIT','Cette heure n''existe pas','There is no such time'),
  ('$ANST','La valeur est trop longue','The value is too long'),
  ('$ANSNCM','Ce choix n''est pas dans la liste','This choice isn''t in the list'),
  ('$ANSTS','La valeur est trop courte','The value is too short'),
  ('$ANSRE','Une réponse est nécessaire','An answer is required'),
  ('$ANSPE','Ce texte s''écrit dans sa propre fenêtre : F2','This text is written in a window of its own: F2'),
  ('$ANSCD','Le chiffre de contrôle est faux : vérifiez la saisie',
   'The check digit is wrong: please check what you typed'),
  ('$TOB','Le texte est trop long pour ce champ','The text is too long for this field'),

  -- Records
  ('$IAN','Certaines valeurs ne sont pas valides.','Some values are not valid.'),
  ('$RAD','Une autre fiche a déjà la même clé ou valeur.','Another record has the same key or value already.'),
  ('$REF','D''autres fiches dépendent de celle-ci, ou elle dépend d''une fiche absente.',
   'Other records depend on this one, or it depends on a missing one.'),
  ('$PKC','La clé a changé : ajoutez une nouvelle fiche.','The key has changed: insert a new record.'),
  ('$NTM','Rien n''a été modifié.','Nothing has been changed.'),
  ('$RNF','La fiche n''existe plus.','The record doesn''t exist any more.'),
  ('$RNI','La fiche n''est pas ajoutée.','The record has not been inserted.'),
  ('$RNM','La fiche n''est pas enregistrée.','The record has not been updated.'),
  ('$RND','La fiche n''est pas supprimée.','The record has not been deleted.'),
  ('$PRT','Vous n''avez pas le droit de lancer ce programme.',
   'You don''t have the right to start this program.'),
  ('$ENF','L''opération a échoué.','The operation has failed.'),

  -- Searches and macro-commands
  ('$SNE','La recherche est impossible.','The search can''t be made.'),
  ('$SNC','Aucun champ ne permet cette recherche.','There is no field to search by.'),
  ('$SFU','La condition est trop longue (%u caractères, dont %u pour la dernière).',
   'The condition is too long (%u characters, the last one %u).'),
  ('$SBO','Il y a plus de fiches trouvées que la liste ne peut en montrer.',
   'More records were found than the list can show.'),
  ('$NON','Remplissez « %s ».','Please fill in "%s".'),
  ('$MAD','Une recherche ou un rapport de ce nom existe déjà.','A macro-command of this name exists already.'),
  ('$MNC','La recherche ou le rapport n''est pas créé.','The macro-command has not been created.'),
  ('$MNL','Les recherches et rapports ne sont pas lus.','The macro-commands have not been loaded.'),
  ('$MNS','La recherche ou le rapport n''est pas enregistré.','The macro-command has not been saved.'),
  ('$MACRO_MISS_OPT_NAME','Donnez un nom.','Please give a name.'),
  ('$QNF','Ce champ n''est pas dans le dictionnaire.','This field isn''t in the dictionary.'),
  ('$QAD','Cette question existe déjà.','This question exists already.'),
  ('$UMS','La modification a échoué.','The update has failed.'),

  -- Saved settings
  ('$RNR','Les réponses par défaut n''ont pas été lues.','The default answers have not been loaded.'),
  ('$RNS','Les réponses par défaut n''ont pas été enregistrées.','The default answers have not been saved.'),
  ('$IND','Les réponses par défaut n''ont pas été supprimées.','The default answers have not been deleted.'),
  ('$SNR','La présentation n''a pas été lue.','The layout has not been loaded.'),
  ('$SNS','La présentation n''a pas été enregistrée.','The layout has not been saved.'),
  ('$SND','La présentation n''a pas été supprimée.','The layout has not been deleted.'),
  ('$PNR','La mise en page n''a pas été lue.','The print definition has not been loaded.'),
  ('$PNS','La mise en page n''a pas été enregistrée.','The print definition has not been saved.'),
  ('$PND','La mise en page n''a pas été supprimée.','The print definition has not been deleted.'),

  -- Files, printers, help
  ('$FCE','Impossible de créer le fichier %.','Unable to create the file %.'),
  ('$DIF','L''écriture a échoué : le disque est peut-être plein.','Writing has failed: the disk may be full.'),
  ('$DNF','Aucune imprimante n''est installée.','No printer is installed.'),
  ('$DNR','L''imprimante n''est pas prête.','The printer is not ready.'),
  ('$NHD','Il n''y a pas d''aide pour ce champ.','There is no help for this field.'),
  ('$NHD_PRG','Il n''y a pas d''aide pour ce programme.','There is no help for this program.'))
SELECT '$SYSTEM','$ALL',1,NAME,2,FRENCH FROM MESSAGE
UNION ALL SELECT '$SYSTEM','$ALL',2,NAME,2,ENGLISH FROM MESSAGE;

-- Versions, captions, questions and notices.
INSERT INTO APPSTR(APPSYSTNAME,MODNAME,LANGUE,STRNAME,STRTYPE,STRDESC)
WITH TEXT(NAME,FRENCH,ENGLISH) AS (VALUES
  ('$VER','HMQV1.00.31','HMQV1.00.31'),
  ('$SYSVER','V08.00.02','V08.00.02'),
  ('$NLL','Fiche %ld sur %ld','Record %ld of %ld'),
  ('$WINOK','OK','OK'),
  ('$WINCANCEL','Annuler','Cancel'),
  ('$FYN','Enregistrer les modifications ?','Save the changes?'),
  ('$FXH','Fichier existant','File exists'),
  ('$FXM','Le fichier % existe déjà. Le remplacer ?','The file % exists already. Replace it?'),
  ('$MACRO_NO_DESCRIPTION','Lancer maintenant ?','Run this macro-command?'),
  ('$QUTYPE',
   '1=1:Nombre,2=2:Nombre décimal,3=3:Pourcentage,4=4:Pourcentage décimal,5=5:Montant,6=6:Date,
    7=7:Heure,8=8:Choix numérique,9=9:Texte,10=10:Texte en majuscules,11=11:Choix,13=13:Texte formaté,
    14=14:Oui ou non,16=16:Données,17=17:Choix multiple,18=18:Hexadécimal,19=19:Choix multiple numérique,
    20=20:Mémo,21=21:Date et heure',
   '1=1:Number,2=2:Decimal number,3=3:Percentage,4=4:Decimal percentage,5=5:Amount,6=6:Date,7=7:Time,
    8=8:Numeric choice,9=9:Text,10=10:Upper-case text,11=11:Choice,13=13:Formatted text,14=14:Yes or no,
    16=16:Data,17=17:Multiple choice,18=18:Hexadecimal,19=19:Numeric multiple choice,20=20:Memo,
    21=21:Date and time'),

  -- Records
  ('$RIN','La fiche est ajoutée.','The record has been inserted.'),
  ('$RMO','La fiche est enregistrée.','The record has been updated.'),
  ('$RDE','La fiche est supprimée.','The record has been deleted.'),
  ('$COD','Supprimer cette fiche ?','Delete this record?'),
  ('$FCH','La fiche modifiée n''est pas enregistrée. Y rester ?','The changed record is not saved. Stay on it?'),
  ('$FCH2','Cette fiche a été modifiée. Enregistrer les modifications ?',
   'This record has been changed. Save the changes?'),
  -- The same before a search, which takes only the text of the field that has the focus.
  ('$FCH3','Vous avez modifié la fiche affichée, et cette recherche la quitte. Enregistrer les modifications ?',
   'You have changed the record shown, and this search leaves it. Save the changes?'),
  ('$MANS','Des recherches ou rapports ne sont pas enregistrés. Les enregistrer ?',
   'Some macro-commands are not saved. Save them?'),
  ('$MNN','Des recherches ou rapports ne sont pas enregistrés. Rester dans le programme ?',
   'Some macro-commands are not saved. Stay in the program?'),

  -- Titles of the dialogs for saved settings
  ('$RMA','Lire des recherches et rapports','Load Macro-commands'),
  ('$MSA','Enregistrer la recherche ou le rapport','Save the Macro-command'),
  ('$RRI','Lire les réponses par défaut','Load Default Answers'),
  ('$SRI','Enregistrer les réponses par défaut','Save Default Answers'),
  ('$DRI','Supprimer les réponses par défaut','Delete Default Answers'),
  ('$RSF','Lire la présentation','Load Layout'),
  ('$SSF','Enregistrer la présentation','Save Layout'),
  ('$DSF','Supprimer la présentation','Delete Layout'),
  ('$RPR','Lire la mise en page','Load Print Definition'),
  ('$SPR','Enregistrer la mise en page','Save Print Definition'),
  ('$DPR','Supprimer la mise en page','Delete Print Definition'),

  -- What they say at the end
  ('$MAL','Les recherches et rapports sont lus.','The macro-commands have been loaded.'),
  ('$MSO','La recherche ou le rapport est enregistré.','The macro-command has been saved.'),
  ('$RIR','Les réponses par défaut sont lues.','The default answers have been loaded.'),
  ('$RIS','Les réponses par défaut sont enregistrées.','The default answers have been saved.'),
  ('$RID','Les réponses par défaut sont supprimées.','The default answers have been deleted.'),
  ('$SFR','La présentation est lue.','The layout has been loaded.'),
  ('$SFS','La présentation est enregistrée.','The layout has been saved.'),
  ('$SFD','La présentation est supprimée.','The layout has been deleted.'),
  ('$PRR','La mise en page est lue.','The print definition has been loaded.'),
  ('$PRS','La mise en page est enregistrée.','The print definition has been saved.'),
  ('$PRD','La mise en page est supprimée.','The print definition has been deleted.'))
SELECT '$SYSTEM','$ALL',1,NAME,3,FRENCH FROM TEXT
UNION ALL SELECT '$SYSTEM','$ALL',2,NAME,3,ENGLISH FROM TEXT;

-- SQL commands. Their inputs, and the order and width of their columns, are the kernel's.
INSERT INTO APPSTR(APPSYSTNAME,MODNAME,LANGUE,STRNAME,STRTYPE,STRDESC)
WITH COMMAND(NAME,SQL) AS (VALUES
  ('$READACTION',
   'SELECT A.ACTNAME,ACTID,ACTCAT,ACTSTATE,ACTTIP,ACTSTATUS,ACTBUTTON,ACTINACTIVE,ACTHELP FROM APPACTION A,
    APPACTIONTXT T WHERE A.APPSYSTNAME=:1 AND A.MODNAME=:3 AND T.APPSYSTNAME=A.APPSYSTNAME AND
    T.MODNAME=A.MODNAME AND T.ACTNAME=A.ACTNAME AND LANGUE=:2 ORDER BY A.ACTNAME'),
  ('$READMITEM',
   'SELECT I.MITEMNAME,MITEMKIND,MITEMFLAGS,MITEMFATHER,ACTNAME,MITEMPOS,MITEMTEXT,MITEMKEY,MITEMINACTIVE
    FROM APPMITEM I,APPMITEMTXT T WHERE I.APPSYSTNAME=:1 AND I.MODNAME=:2 AND T.APPSYSTNAME=I.APPSYSTNAME
    AND T.MODNAME=I.MODNAME AND T.MITEMNAME=I.MITEMNAME AND LANGUE=:3 ORDER BY MITEMPOS,I.MITEMNAME'),
  ('$RILOAD',
   'SELECT GRPNAME,QUNAME,RIMETHOD,RICONST,RIQUNAME,RISTEPOP,RISTEP,RISTEPUNIT,RIFLAGS FROM APPIMPANS WHERE
    APPSYSTNAME=:1 AND APPNAME=:2 AND LANGUE=:3 AND RIACCESS=:4 AND RIRELNAME=:5'),
  ('$RILOADALL',
   'SELECT RIACCESS,RIRELNAME,GRPNAME,QUNAME,RIMETHOD,RICONST,RIQUNAME,RISTEPOP,RISTEP,RISTEPUNIT,RIFLAGS
    FROM APPIMPANS WHERE APPSYSTNAME=:1 AND APPNAME=:2 AND LANGUE=:3 AND RIACCESS>0'),
  ('$RISAVE',
   'INSERT INTO APPIMPANS(APPSYSTNAME,SECTFULLPATH,APPNAME,LANGUE,RIACCESS,RIRELNAME,GRPNAME,QUNAME,
    RIMETHOD,RICONST,RIQUNAME,RISTEPOP,RISTEP,RISTEPUNIT,RIFLAGS) VALUES(:1,:2,:3,:4,:5,:6,:7,:8,:9,:10,:11,
    :12,:13,:14,:15)'),
  ('$RIDEL',
   'DELETE FROM APPIMPANS WHERE APPSYSTNAME=:1 AND APPNAME=:2 AND LANGUE=:3 AND RIACCESS=:4 AND RIRELNAME=:5'),
  ('$PRTDEFLOAD',
   'SELECT GRPNAME,QUNAME,PRTSIZE,PRTPOS,PRTVISIBLE FROM APPPRTDEF WHERE APPSYSTNAME=:1 AND APPNAME=:2 AND
    PRTACCESS=:3 AND PRTRELNAME=:4'),
  ('$PRTDEFLOADALL',
   'SELECT PRTACCESS,PRTRELNAME,GRPNAME,QUNAME,PRTSIZE,PRTPOS,PRTVISIBLE FROM APPPRTDEF WHERE APPSYSTNAME=:1
    AND APPNAME=:2 AND PRTACCESS>0'),
  ('$PRTDEFSAVE',
   'INSERT INTO APPPRTDEF(APPSYSTNAME,SECTFULLPATH,APPNAME,PRTACCESS,PRTRELNAME,GRPNAME,QUNAME,PRTSIZE,
    PRTPOS,PRTVISIBLE) VALUES(:1,:2,:3,:4,:5,:6,:7,:8,:9,:10)'),
  ('$PRTDEFDEL',
   'DELETE FROM APPPRTDEF WHERE APPSYSTNAME=:1 AND APPNAME=:2 AND PRTACCESS=:3 AND PRTRELNAME=:4'),
  ('$SELRITABLE',
   'SELECT DISTINCT RIRELNAME FROM APPIMPANS WHERE APPSYSTNAME=:APPSYSTNAME AND APPNAME=:APPNAME AND
    LANGUE=:LANGUE AND RIACCESS=0 ORDER BY RIRELNAME'),
  ('$SELTOOLFORMAT',
   'SELECT DISTINCT TOOLRELNAME FROM APPTOOLFORMAT WHERE APPSYSTNAME=:APPSYSTNAME AND APPNAME=:APPNAME AND
    LANGUE=:LANGUE AND TOOLACCESS=0 ORDER BY TOOLRELNAME'),
  ('$SELPRTTABLE',
   'SELECT DISTINCT PRTRELNAME FROM APPPRTDEF WHERE APPSYSTNAME=:APPSYSTNAME AND APPNAME=:APPNAME AND
    PRTACCESS=0 ORDER BY PRTRELNAME'),
  ('$SELOPTMACRO',
   'SELECT DISTINCT MACRORELNAME FROM APPMACRO WHERE APPSYSTNAME=:APPSYSTNAME AND APPNAME=:APPNAME AND
    LANGUE=:LANGUE AND MACROACCESS=0 ORDER BY MACRORELNAME'),
  ('$LSTTBL',
   'SELECT DISTINCT TABLENAME FROM SYSTTABLECOL WHERE APPSYSTNAME=:APPSYSTNAME ORDER BY TABLENAME'),
  ('$LSTCOL',
   'SELECT COALESCE(COLPHYSNAME,COLNAME) FROM SYSTTABLECOL WHERE APPSYSTNAME=:APPSYSTNAME AND
    TABLENAME=:TABLENAME ORDER BY COLPOS'),
  ('$COLINFO',
   'SELECT COLDESC,COLTYPE,COLLEN,COLDEC,COLNULL FROM SYSTTABLECOL WHERE APPSYSTNAME=:APPSYSTNAME AND
    TABLENAME=:TABLENAME AND COALESCE(COLPHYSNAME,COLNAME)=:COLNAME'),
  ('$MAREADTHISMACRO',
   'SELECT MACROUNIQUENAME,MACRONAME,MACROTYPE,MACROSQLCMD,MACRODESC,MACROACCKEY,CARDNAME FROM APPMACRO
    WHERE APPSYSTNAME=:1 AND APPNAME=:2 AND LANGUE=:3 AND MACROACCESS=:4 AND MACRORELNAME=:5'),
  ('$MADELMACRO',
   'DELETE FROM APPMACRO WHERE MACROUNIQUENAME=:MACROUNIQUENAME AND APPSYSTNAME=:APPSYSTNAME AND
    APPNAME=:APPNAME AND LANGUE=:LANGUE'),
  ('$MADELMACROQU',
   'DELETE FROM APPMACROQUEST WHERE MACROUNIQUENAME=:MACROUNIQUENAME AND APPSYSTNAME=:APPSYSTNAME AND
    APPNAME=:APPNAME AND LANGUE=:LANGUE'),
  ('$HESQL7',
   'SELECT HELPTXT FROM APPHELP WHERE APPSYSTNAME=:1 AND QUNAME=:2 AND LANGUE=:3 AND GRPNAME=:4'),
  ('$HESQL2',
   'SELECT HELPTXT FROM APPHELP WHERE APPSYSTNAME=:1 AND QUNAME=:2 AND LANGUE=:3 AND GRPNAME IS NULL'),
  ('$HESQL1',
   'SELECT HELPTXT FROM APPHELP WHERE APPSYSTNAME=:1 AND APPNAME=:2 AND LANGUE=:3 AND QUNAME IS NULL'))
SELECT '$SYSTEM','$ALL',2,NAME,1,SQL FROM COMMAND;
