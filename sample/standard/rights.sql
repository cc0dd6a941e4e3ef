-- The rights and settings that the kernel asks for, with their defaults. An application adds its users, and
-- assignments that give an entry another value for some users, programs and times.

-- Types: 1 true or false, 2 number, 3 codes. When several assignments match: 1 takes the true one or the smaller
-- number, 2 the false one or the larger number.
INSERT INTO PROTENTRY(ENTRYSYSTID,ENTRYID,DATATYPE,DEFAULTVAL,SUPERVAL,CONFLICTRES) VALUES
  ('$SYSTEM','$LOGIN',1,'F','T',1),
  ('$SYSTEM','$EXEC_PROG',1,'F','T',1),
  ('$SYSTEM','$EXEC_ACCESS_1',1,'T','T',1),
  ('$SYSTEM','$ACCESS_IDS',1,'F','T',1),
  ('$SYSTEM','$INS_CARD',1,'F','T',1),
  ('$SYSTEM','$UPD_CARD',1,'F','T',1),
  ('$SYSTEM','$DEL_CARD',1,'F','T',1),
  ('$SYSTEM','$CREAT_SIMPL_MAC',1,'T','T',1),
  ('$SYSTEM','$CREAT_COMPL_MAC',1,'F','T',1),
  -- The highest level at which settings may be saved: 1 workstation, 2 user, 3 company, 5 everybody.
  ('$SYSTEM','$SAVE_MACRO',2,'2','5',2),
  ('$SYSTEM','$SAVE_VAL_DEF',2,'2','5',2),
  ('$SYSTEM','$SAVE_PRT_DEF',2,'2','5',2),
  ('$SYSTEM','$SAVE_TOOL_FMT',2,'2','5',2),
  ('$SYSTEM','$SAVE_TOOL_FMT_2',3,'-1','-1',1),
  -- 0: forms keep their size. Else they grow with the screen, from the one they were drawn for: 3 is 1024 x 768.
  ('$SYSTEM','$PRGORIGINALSIZE',2,'0','0',1);
